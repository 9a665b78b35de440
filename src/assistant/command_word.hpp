// What the words of a command are: which one names the program that runs, which are options.
#pragma once

#include <algorithm>

#include "assistant/shell_text.hpp"

namespace ravo::assistant {

// What is left of a path, or of a command's name, without its folders.
std::string_view command_base(std::string_view word);

// The place of the word that names what runs: behind assignments and behind `env`, `nice` and their
// like. The number of words when there is none.
std::size_t effective_command_word(const ShellCommand& command);
bool is_assignment(const ShellWord& word);
bool is_wrapper(std::string_view name);
// A dash alone is a file: standard input.
bool is_option(const ShellWord& word);

template <std::size_t N>
bool is_one_of(std::string_view word, const std::string_view (&list)[N]) {
    return std::ranges::find(list, word) != std::end(list);
}

}  // namespace ravo::assistant
