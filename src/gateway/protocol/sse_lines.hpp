// Server-sent events, read and written.
//
// Reading: the bytes of an upstream go into an SseLineParser as they come, cut anywhere, and
// complete lines come out; `data_of_line` tells what a line carries. Writing: `format_sse_data`
// makes the frame of one event.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"

namespace ravo::protocol {

// More than any event needs, also one with a picture in it.
inline constexpr std::size_t kLongestLine = 64 * 1024 * 1024;

class SseLineParser {
public:
    // The lines that these bytes complete, without their ends and without empty ones. One that is
    // too long loses its beginning.
    std::vector<std::string> push(std::string_view bytes);
    // What followed the last line end: the last line of an upstream that left its end out.
    std::string take_rest();
    // The same while more may follow.
    std::string_view rest() const { return buffer_; }

private:
    std::string buffer_;  // bytes, not text: a character may still be cut in half
};

// The data of an event's line, trimmed. Some upstreams leave out "data:" in front of the JSON.
// Empty for every other line.
std::string_view data_of_line(std::string_view line);

// Whether a stream of Chat Completions or Messages has said its last word. A connection that is
// closed rudely after that has lost nothing.
class LastWord {
public:
    void push(std::string_view bytes);
    bool was_said() const;

private:
    std::string end_;
};

// "event: TYPE" and "data: JSON", where TYPE is the event's own `type`; without a type that fits
// into a line the data alone.
std::string format_sse_data(const json::value& event);

}  // namespace ravo::protocol
