// Commands of a shell's start-up file that set variables for the programs it starts: reading and
// writing them.
//
// Only commands at the beginning of a line count, in a row with ";" between them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::takeover {

enum class ShellSyntax { Posix, Fish };

struct ExportedVariable {
    std::string name;
    std::optional<std::string> value;  // unset: "export NAME" alone
};

std::vector<ExportedVariable> read_exports(std::string_view command, ShellSyntax syntax);

// The length of the command at the beginning of a text, up to a line break or the text's end. Its
// last value may go on behind the first line.
std::size_t command_length(std::string_view text, ShellSyntax syntax);

std::string export_line(std::string_view name, const std::string& value, ShellSyntax syntax);
// Keeps a variable from the programs that the shell starts. In fish it is empty: without it, one
// that the user has set for ever would show.
std::string clear_line(std::string_view name, ShellSyntax syntax);
// The variable of such a line.
std::optional<std::string> read_clear_line(std::string_view line, ShellSyntax syntax);
// Lets the shell find programs in this folder, behind all others.
std::string export_path_line(const std::string& folder, ShellSyntax syntax);
// The folder of such a line.
std::optional<std::string> read_path_line(std::string_view line, ShellSyntax syntax);

}  // namespace ravo::takeover
