// Teaches agents that are taken over to use `ravo-cli`: a skill "ravo" in their skill folders.
//
// A folder "ravo" is ours when its SKILL.md mentions "ravo-cli". Only such a folder is removed.
#pragma once

#include <filesystem>
#include <vector>

#include "core/clock.hpp"
#include "takeover/profiles.hpp"

namespace ravo::takeover {

// The skill folders that the agent has, or the one that it would have.
std::vector<std::filesystem::path> inject_targets_for_profile(const TakeoverProfile& profile,
                                                              const User& user);

// Both return the folders that they wrote or removed. What somebody else had in a folder "ravo" is
// kept beside it.
core::Result<std::vector<std::filesystem::path>> inject_ravo_skill(
    const std::vector<std::filesystem::path>& targets, const core::Clock& clock);
core::Result<std::vector<std::filesystem::path>> remove_ravo_skill(
    const std::vector<std::filesystem::path>& targets);

}  // namespace ravo::takeover
