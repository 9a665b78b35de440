// Finds the folders in which the commands of a line may run. `cd` and `pushd` change the folder.
#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <vector>

#include "assistant/shell_run.hpp"
#include "assistant/shell_text.hpp"

namespace ravo::assistant {

class CommandFolders {
public:
    explicit CommandFolders(const Shell& shell);

    // Adds the folders to which `cd` or `pushd` may lead with these arguments. Returns false when
    // they can't all be known.
    bool follow(std::span<const ShellWord> arguments);

    const std::vector<std::filesystem::path>& all() const { return folders_; }

private:
    void add(const std::filesystem::path& folder);

    std::string home_;
    std::vector<std::filesystem::path> folders_;
};

// Returns whether `test` is true for one of the programs that the command runs. `folders` are those
// in which the program may run, or null when they can't all be known.
using ProgramTest =
    std::function<bool(std::string_view program, std::span<const ShellWord> arguments,
                       const std::vector<std::filesystem::path>* folders)>;
bool any_program(std::string_view command, const Shell& shell, const ProgramTest& test);

// Returns the path with its links resolved, or an empty path when nothing exists there.
std::filesystem::path real_path(const std::filesystem::path& path);

}  // namespace ravo::assistant
