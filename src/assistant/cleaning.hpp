// Removes from the model's texts what isn't meant for the user: thinking, labels of safety filters
// and pasted output of commands. Code blocks and all other text stay.
#pragma once

#include <string>
#include <string_view>

namespace ravo::assistant {

std::string strip_thinking_blocks(std::string_view text);

// Removes thinking, safety labels and pasted output. When nothing would be left, removes only the
// thinking.
std::string clean_final_reply(std::string_view text);

// Returns the part of an answer that has arrived, and below it the reason why the rest is missing.
std::string ended_early(std::string_view answer, std::string_view reason);

bool is_safety_only_reply(std::string_view text);

}  // namespace ravo::assistant
