#include "assistant/command_folders.hpp"

#include <algorithm>

#include "assistant/command_word.hpp"
#include "core/text.hpp"

namespace ravo::assistant {

namespace fs = std::filesystem;

CommandFolders::CommandFolders(const Shell& shell)
    : home_(real_path(shell.environment.get("HOME").value_or(""))) {
    add(real_path(shell.directory));
}

bool CommandFolders::follow(std::span<const ShellWord> arguments) {
    constexpr std::size_t kMost = 50;
    const ShellWord target = arguments.empty() ? ShellWord{"~"} : arguments[0];
    const std::string name = with_home(target.text, home_);
    if (arguments.size() > 1 || target.varies || target.pattern || name.starts_with('-') ||
        name.starts_with('~'))
        return false;
    // The old folders stay in the list, because bash may skip `cd` when a command before it fails.
    for (std::size_t i = 0, count = folders_.size(); i < count; ++i) {
        // bash takes "link/.." for the folder that holds the link. If there is no such folder, bash
        // resolves the link first.
        add((folders_[i] / name).lexically_normal());
        add(real_path(folders_[i] / name));
    }
    return folders_.size() < kMost;
}

void CommandFolders::add(const fs::path& folder) {
    std::error_code error;
    if (fs::is_directory(folder, error) && std::ranges::find(folders_, folder) == folders_.end())
        folders_.push_back(folder);
}

bool any_program(std::string_view command, const Shell& shell, const ProgramTest& test) {
    CommandFolders folders(shell);
    bool lost = false;
    const ShellText text = read_shell(command);
    for (const ShellCommand& each : text.commands) {
        const auto words = std::span(each.words).subspan(effective_command_word(each));
        if (words.empty()) continue;
        const std::string program = core::ascii_lower(command_base(words[0].text));
        if (program == "cd" || program == "pushd") lost |= !folders.follow(words.subspan(1));
        if (test(program, words.subspan(1), lost ? nullptr : &folders.all())) return true;
    }
    return false;
}

fs::path real_path(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::canonical(path, error);
    return error ? fs::path() : real;
}

}  // namespace ravo::assistant
