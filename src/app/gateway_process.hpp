// The gateway as a process of its own, which outlives the program that starts it.
//
// Its process id stands in "gateway.pid" in the configuration directory, where the desktop program
// and the command line both find it. Ids are used again after a crash or a restart of the machine,
// so the file counts only while it names a process that really is our gateway.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::app {

// The program to start with "serve": ourselves, or the command-line program that stands beside the
// desktop program.
core::Result<std::filesystem::path> locate_cli_exe();
core::Result<std::filesystem::path> locate_cli_exe(const std::filesystem::path& running);

// Starts a gateway unless one is running. Whether it answers is for the caller to find out.
core::Result<void> spawn_detached(
    const std::filesystem::path& config_dir, core::Environment environment,
    const core::Result<std::filesystem::path>& cli_exe = locate_cli_exe());

bool is_pid_file_alive(const std::filesystem::path& config_dir);

// Ends every other process that is a gateway on these settings, also one in a terminal.
void stop_detached(const std::filesystem::path& config_dir);
// Only the one that listens there.
void stop_detached_at(const std::filesystem::path& config_dir, const std::string& host,
                      std::uint16_t port);

}  // namespace ravo::app
