// Opens files, folders and addresses with the programs that the user has chosen for them. Also runs
// scripts in a terminal.
//
// Each function fails when there is no such program, or when the program reports a failure at once.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

// Returns "macOS" or "Linux".
std::string_view host_system();
// Returns the system's command for opening a file or an address.
std::string_view system_opener();

core::Result<void> open_path(const std::filesystem::path& path,
                             const core::Environment& environment);

// Opens only web pages, because other addresses may start programs.
core::Result<void> open_address(const std::string& address, const core::Environment& environment);

// Runs a script in a new terminal, which stays open when the script has ended.
core::Result<void> launch_in_terminal(const std::filesystem::path& script,
                                      const std::filesystem::path& directory,
                                      const core::Environment& environment);
// Returns the AppleScript that makes the terminal of macOS run the script.
std::string terminal_statement(const std::filesystem::path& script,
                               const std::filesystem::path& directory);

}  // namespace ravo::platform
