// Finds out whether the system would start a program when a command opens a file.
//
// The name of a file doesn't always tell what it is. A link called "readme.html" can lead to a
// program, and a file without an ending can be one. macOS starts such files.
#pragma once

#include <string_view>

#include "assistant/shell_run.hpp"

namespace ravo::assistant {

// Returns true when in doubt. Only for commands that change nothing themselves.
bool may_start_opened_file(std::string_view command, const Shell& shell);

}  // namespace ravo::assistant
