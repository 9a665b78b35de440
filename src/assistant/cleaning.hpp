// What a model writes, without what isn't meant for the user: its thinking, labels of safety
// filters and pasted output of commands. All else is kept, code blocks as they are.
#pragma once

#include <string>
#include <string_view>

namespace ravo::assistant {

std::string strip_thinking_blocks(std::string_view text);

// An answer that would be empty is left as it is, without its thinking.
std::string clean_final_reply(std::string_view text);
// Removes the sentences that say a file was written. They are wrong while the command still waits.
std::string without_claims(std::string_view text);

// What there is of an answer, and why there is no more of it.
std::string ended_early(std::string_view answer, std::string_view reason);

bool is_safety_line(std::string_view line);
bool is_safety_only_reply(std::string_view text);

}  // namespace ravo::assistant
