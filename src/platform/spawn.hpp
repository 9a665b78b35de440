// Child programs, all of them.
//
// A child gets its arguments as a list, never as a line for a shell, nothing to read on standard
// input, and none of our files and sockets: it would keep a port taken that we have closed.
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
    std::string program;  // a path, or a name that is looked for on the PATH of `environment`
    std::vector<std::string> arguments;
    core::Environment environment;
    std::filesystem::path directory{};  // empty: the one we are in
};

struct Finished {
    std::optional<int> exit_status;  // empty when a signal ended it
    std::string output;
    std::string error_output;
    bool timed_out = false;
    bool stopped = false;

    bool succeeded() const { return exit_status == 0; }
};

// What ends a command before its time, and who takes what it writes.
struct Watch {
    std::optional<std::chrono::milliseconds> time_limit = {};
    std::function<bool()> stop = {};  // asked many times a second
    // In place of what Finished keeps, for commands that may write more than fits into memory.
    std::function<void(std::string_view piece)> output = {}, error_output = {};
};

// Runs a command until it and all that write to its output have ended. One that takes too long or
// is stopped is killed, with everything that it started. An error means that it could not be
// started.
core::Result<Finished> run_hidden(const Command& command, const Watch& watch);
core::Result<Finished> run_hidden(const Command& command,
                                  std::optional<std::chrono::milliseconds> time_limit = {});

// For programs whose work may be a running command: Ctrl-C, a closed terminal and the system's wish
// to end the program end such commands first.
void end_commands_with_program();

// Starts a command that outlives this program, out of reach of its terminal, its output thrown
// away. Answers its process id.
core::Result<pid_t> start_detached(const Command& command);
// The same, and its exit status when it ends within `patience`.
core::Result<std::optional<int>> start_detached(const Command& command,
                                                std::chrono::milliseconds patience);

// git that fails where it would ask the user for a password.
Command hidden_git(std::vector<std::string> arguments, core::Environment environment);

}  // namespace ravo::platform
