// Finds out whether a git command may run programs that a repository names.
//
// A repository can name programs in its configuration, in the attributes of its files and among its
// hooks. Even `git status` runs some of them. A clone brings no such programs, but an unpacked
// archive can bring them. A repository that lies inside a clone can bring them, too.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "assistant/shell_run.hpp"
#include "assistant/shell_text.hpp"

namespace ravo::assistant {

// Returns whether git may run programs of a repository in one of the folders that the command goes
// to. Returns true when in doubt. Only for commands that change nothing themselves.
bool may_run_programs_of_repository(std::string_view command, const Shell& shell);

// Returns the files whose text a git command shows, in the newest or an older version. Returns
// nothing when that is uncertain. `arguments` are the arguments of git. This function runs git, so
// first check the command with may_run_programs_of_repository().
std::optional<std::vector<std::string>> files_shown_by_git(std::span<const ShellWord> arguments,
                                                           const std::filesystem::path& folder,
                                                           const core::Environment& environment);

}  // namespace ravo::assistant
