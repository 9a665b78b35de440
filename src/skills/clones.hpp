// The working clones of skill repositories, and who may touch them when.
//
// git may take minutes over a clone while others read its files. So there are two locks between
// programs: one is held while git runs on a clone, the other for the moment in which its files are
// changed, copied or removed.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "skills/git.hpp"

namespace ravo::skills {

// `name` is the id of a repository, or another single segment (paths.hpp).
std::filesystem::path clone_dir(const StorePaths& paths, std::string_view name);

Lock lock_clone_files(const StorePaths& paths, std::string_view name);
// Waits as long as another run of git may take.
Lock lock_clone_for_git(const Store& store, std::string_view name);

// A clone that is not in use yet. It is swapped in when it is complete.
std::filesystem::path new_clone_dir(const StorePaths& paths, std::string_view name);
// Makes it: one branch without its history. An error means that git could not be started; after a
// failure of git there is no folder.
core::Result<platform::Finished> clone_repo_fresh(const Store& store, const std::string& address,
                                                  const std::string& branch,
                                                  const std::filesystem::path& folder);

core::Result<void> remove_clone(const StorePaths& paths, std::string_view name);

}  // namespace ravo::skills
