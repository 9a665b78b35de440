// Mounts one skill of the library in one place, removes it again, and keeps the records that the
// user sees. Hold lock_library when you call these functions.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "skills/paths.hpp"

namespace ravo::skills {

// A place in which skills can be mounted.
struct MountPlace {
    std::optional<std::string> agent_id;  // empty: a folder that the user chose
    std::filesystem::path skills_folder;  // empty: the agent's folder is unknown
};

// Mounts a skill, which must be in the library.
core::Result<void> mount_at(const Store& store, const std::string& skill_id,
                            const MountPlace& place);
// Returns false when the skill is not mounted there.
core::Result<bool> unmount_from(const Store& store, const std::string& skill_id,
                                const MountPlace& place);

}  // namespace ravo::skills
