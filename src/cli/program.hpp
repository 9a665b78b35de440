// What each command gets from the start of the program.
#pragma once

#include <fmt/format.h>

#include <cstdio>

#include "cli/command_line.hpp"
#include "core/environment.hpp"
#include "settings/paths.hpp"

namespace ravo::cli {

struct Program {
    core::Environment environment;
    settings::UserFolders user;
    Arguments arguments;
};

// Prints one line on standard output at once, because another program may be waiting for it.
template <class... Values>
void print(fmt::format_string<Values...> format, Values&&... values) {
    const std::string line = fmt::format(format, std::forward<Values>(values)...) + "\n";
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

// Removes control characters from each line. A text may come from a stranger, and a terminal would
// obey them.
std::string printable_lines(std::string_view text);

// Runs the command in `words`. Returns the exit status of the program.
int run_program(std::string_view program_name, const std::vector<std::string_view>& words,
                core::Environment environment);

}  // namespace ravo::cli
