// The programs of this machine: where one is installed, which are running, how to end one.
//
// Only processes of our own user count.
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

// Call it first in main(): a vanished reader is then an error of write() and not the end of the
// program, no file is ever opened in the place of a closed standard stream, as many connections may
// be open as the system allows, and memory that was needed once is kept for the next time.
void prepare_process();
// Gives that memory back. For quiet moments: it takes milliseconds.
void return_unused_memory();
// How much of it there is, in bytes.
std::size_t unused_memory();

// Notices when the program is asked to end: by Ctrl-C, or by a system that goes down. A second
// Ctrl-C ends it on the spot.
class StopSignal {
public:
    StopSignal();
    void wait() const;
};

// The file of this program, also after an update has replaced it.
core::Result<std::filesystem::path> running_program();

// The first file of that name on PATH, executable or not.
std::optional<std::filesystem::path> find_command_on_path(std::string_view name,
                                                          const core::Environment& environment);
// Where agents' installers put their commands, present or not.
std::vector<std::filesystem::path> default_cli_search_paths(std::string_view name,
                                                            const std::filesystem::path& home);

// The arguments of a running process, the program first. Empty when there is no such process,
// also when it has ended and its parent has not waited for it yet.
std::vector<std::string> command_line(std::uint32_t pid);

// What it was started with, and where it is.
core::Environment environment_of(std::uint32_t pid);
std::filesystem::path directory_of(std::uint32_t pid);
// All of them but this one.
std::vector<std::uint32_t> other_processes();

// Asks a process to end, and makes it after a second. Returns when it is gone.
void kill_pid(std::uint32_t pid);

}  // namespace ravo::platform
