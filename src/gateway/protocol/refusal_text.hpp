// Reads the error messages with which upstreams refuse a request.
//
// Only message_in takes the text as it came. The other functions want it in lower case.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::protocol {

// The message without what stands around it, such as the number of the error.
std::string message_in(std::string_view refusal);

// Whether the word stands there by itself: "url", but not in "image_url".
bool names_word(std::string_view refusal, std::string_view word);

// Whether the upstream doesn't know the member at all. In doubt it only refuses the value.
bool is_unknown(std::string_view member, std::string_view refusal);

// Whether the upstream doesn't take a member of messages or calls.
bool is_refused_in_messages(std::string_view member, std::string_view refusal);

// The highest limits that the message allows in place of the refused one, the highest first.
std::vector<std::uint64_t> limits_in(std::string_view message, std::uint64_t refused);

// The request fits into the model's window, but not with its answer.
struct FullWindow {
    std::uint64_t tokens = 0;  // for both together
    std::uint64_t prompt = 0;  // what the request takes of them
};
// Empty when the message doesn't say so. `limit` is that of the refused answer.
std::optional<FullWindow> full_window_in(std::string_view message, std::uint64_t limit);

}  // namespace ravo::protocol
