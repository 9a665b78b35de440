// Reads and writes server-sent events.
//
// To read, give an upstream's bytes to an SseLineParser as they arrive, in pieces of any size. It
// returns complete lines, and `data_of_line` returns the data of a line. To write,
// `format_sse_data` makes the text of one event.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"

namespace ravo::protocol {

// No event needs more, even if it contains a picture.
inline constexpr std::size_t kLongestLine = 64 * 1024 * 1024;

class SseLineParser {
public:
    // Returns the lines that these bytes complete, without line ends and without empty lines. A
    // line that is too long loses its beginning.
    std::vector<std::string> push(std::string_view bytes);
    // Returns and removes the bytes after the last line end. Some upstreams don't end their last
    // line.
    std::string take_rest();
    // Returns the bytes after the last line end. More of this line may follow.
    std::string_view rest() const { return buffer_; }

private:
    std::string buffer_;  // bytes, not text: a character may still be cut in half
};

// Returns the data of an event's line, trimmed. Some upstreams leave out "data:" before the JSON.
// Returns an empty text for every other line.
std::string_view data_of_line(std::string_view line);

// Returns "event: TYPE" and "data: JSON", where TYPE is the event's own `type`. When the event has
// no type, or one that doesn't fit into a line, returns only the data.
std::string format_sse_data(const json::value& event);

}  // namespace ravo::protocol
