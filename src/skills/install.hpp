// Installs skills from a clone into the library, mounts them into Claude Code and Codex, and
// removes them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "skills/catalog.hpp"

namespace ravo::skills {

enum class MountTarget { Claude, Codex, Both };
// Returns both agents unless the text names one of them.
MountTarget parse_mount_target(const std::optional<std::string>& text);
std::string_view name_of(MountTarget target);

// Installing a skill again replaces it in the library. Mounted copies stay as they are.
core::Result<SkillCatalogItem> install_skill(const Store& store, std::string_view skill_id);
// Mounting a skill again replaces the mounted copies.
core::Result<SkillCatalogItem> mount_skill(const Store& store, std::string_view skill_id,
                                           MountTarget target);
core::Result<void> unmount_skill(const Store& store, std::string_view skill_id, MountTarget target);
// Also unmounts the skill from Claude Code and Codex. Copies in other agents and folders stay.
core::Result<void> uninstall_skill(const Store& store, std::string_view skill_id);

// Returns the folder of a skill in the library. When `staged` is false, returns its folder in
// Codex if `client` is "codex", and otherwise in Claude Code.
core::Result<std::filesystem::path> resolve_skill_path(const Store& store,
                                                       std::string_view skill_id, bool staged,
                                                       const std::optional<std::string>& client);

}  // namespace ravo::skills
