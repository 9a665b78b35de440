// Where an agent finds its skills and plug-ins on this machine, and how many there are.
//
// A skill is a folder with a file "SKILL.md" in it; a skill folder holds skills. The answers are
// those of this moment: nothing is remembered between calls.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// The existing skill folders that the profile and the table of agents name, without duplicates.
std::vector<std::filesystem::path> declared_skill_dirs(const TakeoverProfile& profile,
                                                       const User& user);
// These and all others that are the agent's own.
std::vector<std::filesystem::path> own_skill_dirs(const TakeoverProfile& profile, const User& user);
// All that the agent reads. Behind its own come those of plug-ins and clones: an update of these
// removes skills that were added there.
std::vector<std::filesystem::path> collect_skill_dirs(const TakeoverProfile& profile,
                                                      const User& user);

std::size_t count_skills_in_dir(const std::filesystem::path& folder);
// The plug-ins of Claude Code, for agents that speak its protocol.
std::size_t count_profile_plugins(const TakeoverProfile& profile, const User& user);

// Puts a folder behind the others when it exists and is not among them yet.
void add_folder(std::vector<std::filesystem::path>& folders,
                const std::optional<std::filesystem::path>& folder);

}  // namespace ravo::takeover
