// Saves the user's changes to a skill, in the library and in mounted copies, before another version
// replaces the skill.
#pragma once

#include <filesystem>
#include <string>

#include "skills/paths.hpp"

namespace ravo::skills {

// Returns a name that is free in replaced_dir.
std::string name_for_keeping(const Store& store, const std::filesystem::path& folder);
core::Result<void> keep_copy(const Store& store, const std::filesystem::path& folder);

// Call this before a skill in the library is replaced. It keeps nothing when the skill has not
// changed since note_installed().
core::Result<void> keep_changed_skill(const Store& store, const std::string& skill_id);
void note_installed(const Store& store, const std::string& skill_id);

}  // namespace ravo::skills
