// Which commands only look around.
//
// A command is on the list only when nothing in its arguments can make it write, run something else
// or become another command. What isn't certain counts as writing.
#pragma once

#include <span>

#include "assistant/command_word.hpp"

namespace ravo::assistant {

using Arguments = std::span<const ShellWord>;

bool is_read_only(const ShellCommand& command);

// `find` with an action that deletes, writes or runs.
bool find_acts(Arguments words);

}  // namespace ravo::assistant
