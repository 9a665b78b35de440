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
// Returns a command that unsets a variable. In fish it makes the variable empty instead, because to
// unset it could delete one that the user has set for all shells.
std::string clear_line(std::string_view name, ShellSyntax syntax);
// Returns the variable that such a command unsets.
std::optional<std::string> read_clear_line(std::string_view line, ShellSyntax syntax);
// Returns a command that adds a folder to the end of PATH.
std::string export_path_line(const std::string& folder, ShellSyntax syntax);
// Returns the folder that such a command adds.
std::optional<std::string> read_path_line(std::string_view line, ShellSyntax syntax);

}  // namespace ravo::takeover
