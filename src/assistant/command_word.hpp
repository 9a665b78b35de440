// Tells what a word of a command is: the name of the program, an option or an assignment.
#pragma once

#include "assistant/shell_text.hpp"

namespace ravo::assistant {

// Returns the last part of a path, such as "ls" for "/bin/ls".
std::string_view command_base(std::string_view word);

// Returns the index of the word that names the program. Assignments may stand before it, and so may
// `env`, `nice` and similar programs that start another one. Returns the number of words when no
// program is named.
std::size_t effective_command_word(const ShellCommand& command);
bool is_assignment(const ShellWord& word);
bool is_wrapper(std::string_view name);
// Whether the word is an option. A dash alone is none: it stands for standard input.
bool is_option(const ShellWord& word);

}  // namespace ravo::assistant
