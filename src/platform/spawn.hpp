// Starts all child programs.
//
// A child gets its arguments as a list, never as a command line for a shell. Its standard input is
// empty. It inherits none of our open files and sockets, because it would keep our ports in use
// after we have closed them.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

struct Command {
    std::string program;  // a path, or a name to search on the PATH of `environment`
    std::vector<std::string> arguments;
    core::Environment environment;
    std::filesystem::path directory{};  // empty: the current folder
};

struct Finished {
    std::optional<int> exit_status;  // empty when a signal ended the command
    std::string output;
    std::string error_output;
    bool timed_out = false;
    bool stopped = false;

    bool succeeded() const { return exit_status == 0; }
};

// Says when a command must end early, and which functions get its output.
struct Watch {
    std::optional<std::chrono::milliseconds> time_limit = {};
    std::function<bool()> stop = {};  // called many times a second; returns true to end the command
    // Both get the output piece by piece, and `Finished` then doesn't have it. For commands that
    // may write more than fits into memory.
    std::function<void(std::string_view piece)> output = {}, error_output = {};
};

// Runs a command and waits until it has ended, together with all programs that write to its output.
// A command that takes too long or is stopped is killed with everything that it started. An error
// means that it could not be started.
core::Result<Finished> run_hidden(const Command& command, const Watch& watch);
core::Result<Finished> run_hidden(const Command& command,
                                  std::optional<std::chrono::milliseconds> time_limit = {});

// For programs that may be running a command when they are ended. Ctrl-C, closing the terminal and
// a shutdown then end the commands first.
void end_commands_with_program();

// Starts a command that may run longer than this program. It has no terminal, and its output is
// thrown away. Returns its process id.
core::Result<pid_t> start_detached(const Command& command);
// Starts a command in the same way, but waits for its end as long as `patience`. Returns its exit
// status, or nothing when it still runs.
core::Result<std::optional<int>> start_detached(const Command& command,
                                                std::chrono::milliseconds patience);

// Returns a git command that fails instead of asking the user for a password.
Command hidden_git(std::vector<std::string> arguments, core::Environment environment);

}  // namespace ravo::platform
