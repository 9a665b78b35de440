// How many tokens a text has, when the upstream did not say.
//
// Rules of thumb that need no tokenizer: four ordinary ASCII characters make a token, every other
// character is one. Estimates are shown and logged, never charged.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// At least 1, also for an empty text.
std::uint64_t estimate_output_tokens(std::string_view text);

// What a Chat Completions body costs to read: its messages, its tools and its instructions.
std::uint64_t estimate_chat_input_tokens(std::string_view body);

// Grows as the vendors' own counts do when texts are added anywhere in the value. Pictures and
// documents count little, however large they are.
std::uint64_t estimate_tokens(const json::value& value);

}  // namespace ravo::protocol
