// Adds the skill "ravo" to the skill folders of agents that are taken over. The skill teaches them
// to use `ravo-cli`.
//
// The skill is only removed when its text is unchanged. A skill "ravo" that the user wrote or
// changed stays as it is.
#pragma once

#include <filesystem>
#include <vector>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// Returns the agent's existing skill folders. If there are none, returns the folder where the agent
// would look for skills.
std::vector<std::filesystem::path> inject_targets_for_profile(const TakeoverProfile& profile,
                                                              const User& user);

// Whether this folder holds our skill, and the user hasn't changed it.
bool is_ravo_skill(const std::filesystem::path& skill);

// Adds the skill to these skill folders. Returns the new folders "ravo".
core::Result<std::vector<std::filesystem::path>> inject_ravo_skill(
    const std::vector<std::filesystem::path>& targets);
// Removes the skill from these skill folders. Returns the folders "ravo" that held it.
core::Result<std::vector<std::filesystem::path>> remove_ravo_skill(
    const std::vector<std::filesystem::path>& targets);

}  // namespace ravo::takeover
