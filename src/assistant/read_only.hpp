// Tells which commands only look around.
//
// A command only looks around when none of its arguments can make it write a file or run another
// command. A command counts as writing when that isn't certain.
#pragma once

#include <span>

#include "assistant/command_word.hpp"

namespace ravo::assistant {

using Arguments = std::span<const ShellWord>;

bool is_read_only(const ShellCommand& command);

// Whether a program that only looks around prints nothing from inside files.
bool prints_no_file(std::string_view program);

// Whether `find` has an action that deletes, writes or runs something.
bool find_acts(Arguments words);

// Whether the system shows the path when it is opened. It shows folders and documents, but it
// starts programs. Looks only at the name.
bool is_shown_when_opened(std::string_view path);

}  // namespace ravo::assistant
