// What a model writes, without what isn't meant for the user: its thinking, labels of safety
// filters, pasted output, and claims to have done what nobody has seen yet.
//
// Code blocks are left as they are, but for those in the thinking.
#pragma once

#include <string>
#include <string_view>

namespace ravo::assistant {

std::string strip_thinking_blocks(std::string_view text);

// For the prose around a command: strict, because the user is about to see the real output.
std::string scrub_assistant_prose(std::string_view text);
// For an answer. One that would be empty is left as it is, without its thinking.
std::string clean_final_reply(std::string_view text);

// What there is of an answer, and why there is no more of it.
std::string ended_early(std::string_view answer, std::string_view reason);

bool is_safety_line(std::string_view line);
bool is_safety_only_reply(std::string_view text);
std::string strip_safety_lines(std::string_view text);

}  // namespace ravo::assistant
