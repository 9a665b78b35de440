// Opens files, folders and addresses with the programs that the user has chosen for them, and runs
// scripts in a terminal.
//
// All of it fails when there is no such program, or when it says at once that it can't.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

// "macOS" or "Linux".
std::string_view host_system();
// The command that opens what it is given.
std::string_view system_opener();

core::Result<void> open_path(const std::filesystem::path& path,
                             const core::Environment& environment);

// Web pages alone: other addresses may start programs.
core::Result<void> open_address(const std::string& address, const core::Environment& environment);

// Runs a script in a new terminal, which stays open behind it.
core::Result<void> launch_in_terminal(const std::filesystem::path& script,
                                      const std::filesystem::path& directory,
                                      const core::Environment& environment);
// What macOS' own terminal is told for it, in AppleScript.
std::string terminal_statement(const std::filesystem::path& script,
                               const std::filesystem::path& directory);

}  // namespace ravo::platform
