// Finds and counts the skills and plug-ins of an agent on this machine.
//
// A skill is a folder that contains a file "SKILL.md". A skill folder contains skills. Each call
// reads the folders again.
#pragma once

#include <filesystem>
#include <vector>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// Returns the existing skill folders that the profile and the table of agents name, without
// duplicates.
std::vector<std::filesystem::path> declared_skill_dirs(const TakeoverProfile& profile,
                                                       const User& user);
// Returns all skill folders that belong to the agent itself, such as "skills" in its settings
// folder.
std::vector<std::filesystem::path> own_skill_dirs(const TakeoverProfile& profile, const User& user);
// Returns all skill folders that the agent reads, its own first. The others belong to plug-ins and
// cloned repositories. An update of these removes skills that were added there.
std::vector<std::filesystem::path> collect_skill_dirs(const TakeoverProfile& profile,
                                                      const User& user);

std::size_t count_skills_in_dir(const std::filesystem::path& folder);
// Returns the number of Claude Code's plug-ins, or 0 if the agent doesn't use the same protocol.
std::size_t count_profile_plugins(const TakeoverProfile& profile, const User& user);

}  // namespace ravo::takeover
