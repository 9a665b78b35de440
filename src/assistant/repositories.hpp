// git runs programs that a repository names: in its configuration, in the attributes of its files
// and among its hooks. `git status` is enough for some of them. A clone brings none of this along,
// but an unpacked archive does, and so does a repository within a clone.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "assistant/shell_run.hpp"
#include "assistant/shell_text.hpp"

namespace ravo::assistant {

// For a command that only looks around: whether git, in one of the folders that it goes to, may run
// what the repository there names. What isn't certain counts as yes.
bool may_run_programs_of_repository(std::string_view command, const Shell& shell);

// The files whose text such a command shows, as they are or as they once were. `arguments` are
// those of git. Nothing when that can't be told. For commands that the function above lets pass.
std::optional<std::vector<std::string>> files_shown_by_git(std::span<const ShellWord> arguments,
                                                           const std::filesystem::path& folder,
                                                           const core::Environment& environment);

}  // namespace ravo::assistant
