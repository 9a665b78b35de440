// In which folders the commands of a line may run: it can go from one to the next.
#pragma once

#include <filesystem>
#include <span>
#include <vector>

#include "assistant/shell_run.hpp"
#include "assistant/shell_text.hpp"

namespace ravo::assistant {

class CommandFolders {
public:
    explicit CommandFolders(const Shell& shell);

    // Takes the arguments of `cd` and `pushd`. False when it can't be told where that leads.
    bool follow(std::span<const ShellWord> arguments);

    const std::vector<std::filesystem::path>& all() const { return folders_; }

private:
    void add(const std::filesystem::path& folder);

    std::string home_;
    std::vector<std::filesystem::path> folders_;
};

// Without links. Empty when there is no such thing.
std::filesystem::path real_path(const std::filesystem::path& path);

}  // namespace ravo::assistant
