// The clones of skill repositories, and the locks that protect them.
//
// git may need minutes for a clone while other programs read its files. So a clone has two locks.
// One is held while git runs, the other only for the short time in which files are changed, copied
// or removed.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "skills/git.hpp"

namespace ravo::skills {

// `name` is the id of a repository, or another name that is allowed in a path (see paths.hpp).
std::filesystem::path clone_dir(const StorePaths& paths, std::string_view name);

Lock lock_clone_files(const StorePaths& paths, std::string_view name);
// Waits as long as another run of git may take.
Lock lock_clone_for_git(const Store& store, std::string_view name);

// Makes a clone of one branch without its history. An error means that git could not be started.
// When git fails, the folder doesn't exist afterwards.
core::Result<platform::Finished> clone_repo_fresh(const Store& store, const std::string& address,
                                                  const std::string& branch,
                                                  const std::filesystem::path& folder);

core::Result<void> remove_clone(const StorePaths& paths, std::string_view name);

}  // namespace ravo::skills
