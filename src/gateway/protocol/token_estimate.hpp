// Estimates how many tokens a text has when the upstream did not say it.
//
// The rules are simple and need no tokenizer: four ASCII characters make one token, and every other
// character is one token. Estimates are shown and logged, but never charged.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// Returns at least 1, even for an empty text.
std::uint64_t estimate_output_tokens(std::string_view text);

// Estimates the input tokens of a Chat Completions body: its messages, tools and instructions.
std::uint64_t estimate_chat_input_tokens(std::string_view body);

// Estimates the tokens of a value. When texts are added to the value, the estimate grows like the
// vendors' own counts. Pictures and documents count little, even if they are large.
std::uint64_t estimate_tokens(const json::value& value);

}  // namespace ravo::protocol
