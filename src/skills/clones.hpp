// The working clones of skill repositories, and who may touch them when.
//
// git may take minutes over a clone while others read its files. So there are two locks, both
// between programs: whoever runs git on a clone holds the first from beginning to end, and whoever
// changes, copies or removes its files holds the second, for a moment.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "skills/git.hpp"

namespace ravo::skills {

// `name` is the id of a repository, or another single segment (paths.hpp).
std::filesystem::path clone_dir(const StorePaths& paths, std::string_view name);

Lock lock_clone_files(const StorePaths& paths, std::string_view name);
// Waits as long as git may take for somebody else.
Lock lock_clone_for_git(const Store& store, std::string_view name);

// A clone that nobody uses yet, to be swapped in when it is complete.
std::filesystem::path new_clone_dir(const StorePaths& paths, std::string_view name);
// Makes it: one branch without its history. An error means that git could not be started; after a
// failure of git there is no folder.
core::Result<platform::Finished> clone_repo_fresh(const Store& store, const std::string& address,
                                                  const std::string& branch,
                                                  const std::filesystem::path& folder);

core::Result<void> remove_clone(const StorePaths& paths, std::string_view name);

}  // namespace ravo::skills
