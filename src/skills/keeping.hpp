// What somebody has worked on is kept in the store before another version takes its place: copies
// that are mounted, and skills in the library, which users open to write them better.
#pragma once

#include <filesystem>
#include <string>

#include "skills/paths.hpp"

namespace ravo::skills {

// Free in replaced_dir.
std::string name_for_keeping(const Store& store, const std::filesystem::path& folder);
core::Result<void> keep_copy(const Store& store, const std::filesystem::path& folder);

// For whoever is about to replace a skill in the library. Nothing is kept of one that is still as
// note_installed saw it.
core::Result<void> keep_changed_skill(const Store& store, const std::string& skill_id);
void note_installed(const Store& store, const std::string& skill_id);

}  // namespace ravo::skills
