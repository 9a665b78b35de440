// The gateway as a process of its own, which goes on after the program that started it has ended.
//
// The file "gateway.pid" in the configuration directory contains its process id, for the desktop
// program and the command line. After a crash or a restart of the machine, another process may have
// the same id. So the file only counts when it names a process that really is our gateway.
#pragma once

#include <filesystem>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::app {

// Returns the program that must be started with "serve". This is the running program, or the
// command-line program next to the desktop program.
core::Result<std::filesystem::path> locate_cli_exe();
core::Result<std::filesystem::path> locate_cli_exe(const std::filesystem::path& running);

// Starts a gateway process unless there is one. The caller must find out whether it answers.
core::Result<void> spawn_detached(
    const std::filesystem::path& config_dir, core::Environment environment,
    const core::Result<std::filesystem::path>& cli_exe = locate_cli_exe());

bool is_pid_file_alive(const std::filesystem::path& config_dir);

// Stops every other process that is a gateway on these settings, even if it runs in a terminal. It
// finishes the answers that it is sending. Stopping it again ends it at once.
void stop_detached(const std::filesystem::path& config_dir);
// Call this in a gateway process that has stopped, so that another one can be started.
void leave_pid_file(const std::filesystem::path& config_dir);

}  // namespace ravo::app
