// Keeps the user's changes in the store before another version of a skill replaces them: changes in
// mounted copies and in the library.
#pragma once

#include <filesystem>
#include <string>

#include "skills/paths.hpp"

namespace ravo::skills {

// Free in replaced_dir.
std::string name_for_keeping(const Store& store, const std::filesystem::path& folder);
core::Result<void> keep_copy(const Store& store, const std::filesystem::path& folder);

// Call it before a skill in the library is replaced. Keeps nothing when the skill is still as
// note_installed saw it.
core::Result<void> keep_changed_skill(const Store& store, const std::string& skill_id);
void note_installed(const Store& store, const std::string& skill_id);

}  // namespace ravo::skills
