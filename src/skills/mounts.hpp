// One skill of the library, one place: mounting it there and taking it away, and the record of it
// that the user sees. Call these only while you hold lock_library.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "skills/paths.hpp"

namespace ravo::skills {

// Where skills can be mounted.
struct MountPlace {
    std::optional<std::string> agent_id;  // none: a folder that the user chose
    std::filesystem::path skills_folder;  // empty when it is unknown where the agent looks
};

// The skill must be in the library.
core::Result<void> mount_at(const Store& store, const std::string& skill_id,
                            const MountPlace& place);
// False when the skill is not mounted there.
core::Result<bool> unmount_from(const Store& store, const std::string& skill_id,
                                const MountPlace& place);

// What a skill's folder is called where it is mounted, unless that is taken.
core::Result<std::string> mount_folder_name(std::string_view skill_id,
                                            std::string_view relative_path);

}  // namespace ravo::skills
