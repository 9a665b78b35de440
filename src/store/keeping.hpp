// What somebody has worked on is kept in the store before another version takes its place: copies
// that are mounted, and skills in the library, which users open to write them better.
#pragma once

#include <filesystem>
#include <string>

#include "store/paths.hpp"

namespace ravo::store {

// Free in replaced_dir.
std::string name_for_keeping(const Store& store, const std::filesystem::path& folder);
core::Result<void> keep_copy(const Store& store, const std::filesystem::path& folder);

// For whoever puts a skill into the library: before, and when it is there. The second tells the
// first of the next time what nobody has touched.
core::Result<void> keep_changed_skill(const Store& store, const std::string& skill_id);
void note_installed(const Store& store, const std::string& skill_id);

}  // namespace ravo::store
