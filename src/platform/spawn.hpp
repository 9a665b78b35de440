// Child programs, all of them.
//
// A child gets its arguments as a list, never as a line for a shell, nothing to read on standard
// input, and none of our files and sockets: it would keep a port taken that we have closed.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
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

    bool succeeded() const { return exit_status == 0; }
};

// Runs a command to its end and keeps what it writes. One that takes longer than `time_limit` is
// killed, with everything that it started. An error means that it could not be started.
core::Result<Finished> run_hidden(const Command& command,
                                  std::optional<std::chrono::milliseconds> time_limit = {});

// Starts a command that outlives this program, out of reach of its terminal, its output thrown
// away. Answers its process id.
core::Result<pid_t> start_detached(const Command& command);

// git that fails where it would ask somebody for a password.
Command hidden_git(std::vector<std::string> arguments, core::Environment environment);

}  // namespace ravo::platform
