// Removes the thinking of a model from its texts. It isn't meant for the user.
#pragma once

#include <string>
#include <string_view>

namespace ravo::assistant {

// Removes what stands between tags such as "<think>" and "</think>", or at the beginning between
// lines such as "Thinking:" and "Answer:". Code blocks stay.
std::string strip_thinking_blocks(std::string_view text);

// Removes lines such as "User Safety: safe" at the beginning and the end. Some free routes lead to
// models that write them.
std::string_view without_safety_labels(std::string_view text);

// Returns the part of an answer that has arrived, and below it the reason why the rest is missing.
std::string ended_early(std::string_view answer, std::string_view reason);

}  // namespace ravo::assistant
