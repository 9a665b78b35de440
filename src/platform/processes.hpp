// Finds programs and running processes on this machine, and ends processes.
//
// All functions only see processes of our own user.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

// Call this first in main(). It prepares the process in four ways. Writing to a closed pipe returns
// an error instead of ending the program. No file gets the number of a closed standard stream. As
// many connections may be open as the system allows. And memory that was used once is kept for
// later.
void prepare_process();
// Returns unused memory to the system. This takes milliseconds, so call it when there is nothing to
// do.
void return_unused_memory();
// Returns how many bytes of memory are kept but not used.
std::size_t unused_memory();

// Notices that the program has to end, because of Ctrl-C or because the system shuts down. A second
// signal ends the program immediately.
class StopSignal {
public:
    StopSignal();
    void wait() const;
};

// Returns the path of this program. It is also right when an update has replaced the file.
core::Result<std::filesystem::path> running_program();

// Returns the first file with this name on PATH, even if it is not executable.
std::optional<std::filesystem::path> find_command_on_path(std::string_view name,
                                                          const core::Environment& environment);
// Returns the paths that installers of agents use for a command. The files may not exist.
std::vector<std::filesystem::path> default_cli_search_paths(std::string_view name,
                                                            const std::filesystem::path& home);

// Returns the name and the arguments of a running process. Returns nothing when there is no such
// process or when it has ended, even if its parent has not waited for it yet.
std::vector<std::string> command_line(std::uint32_t pid);

// The environment with which the process was started, and the folder in which it is now.
core::Environment environment_of(std::uint32_t pid);
std::filesystem::path directory_of(std::uint32_t pid);
// Returns all running processes of our user except this one.
std::vector<std::uint32_t> other_processes();

// Asks a process to end. Returns whether it has ended within a second.
bool end_pid(std::uint32_t pid);
// Also kills the process if it still runs. Returns when it has ended.
void kill_pid(std::uint32_t pid);

}  // namespace ravo::platform
