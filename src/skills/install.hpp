// The life of a skill: installed from a clone into the library, mounted into Claude Code and Codex,
// and removed again.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "skills/catalog.hpp"

namespace ravo::skills {

enum class MountTarget { Claude, Codex, Both };
// Any text but the name of one agent means both.
MountTarget parse_mount_target(const std::optional<std::string>& text);
std::string_view name_of(MountTarget target);

// Again replaces the copy in the library, not those that are mounted.
core::Result<SkillCatalogItem> install_skill(const Store& store, std::string_view skill_id);
// Again replaces the copies that are there.
core::Result<SkillCatalogItem> mount_skill(const Store& store, std::string_view skill_id,
                                           MountTarget target);
core::Result<void> unmount_skill(const Store& store, std::string_view skill_id, MountTarget target);
// Unmounts it from both; what other agents and folders have of it stays.
core::Result<void> uninstall_skill(const Store& store, std::string_view skill_id);

// The folder of a skill: in the library, or where it is mounted for Codex or else Claude Code.
core::Result<std::filesystem::path> resolve_skill_path(const Store& store,
                                                       std::string_view skill_id, bool staged,
                                                       const std::optional<std::string>& client);

}  // namespace ravo::skills
