// Teaches agents that are taken over to use `ravo-cli`: a skill "ravo" in their skill folders.
//
// Only what was written here and not changed since is removed. A folder "ravo" of the user's own is
// left alone.
#pragma once

#include <filesystem>
#include <vector>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// The skill folders that the agent has, or the one that it would have.
std::vector<std::filesystem::path> inject_targets_for_profile(const TakeoverProfile& profile,
                                                              const User& user);

// Both return the folders that they wrote or removed.
core::Result<std::vector<std::filesystem::path>> inject_ravo_skill(
    const std::vector<std::filesystem::path>& targets);
core::Result<std::vector<std::filesystem::path>> remove_ravo_skill(
    const std::vector<std::filesystem::path>& targets);

}  // namespace ravo::takeover
