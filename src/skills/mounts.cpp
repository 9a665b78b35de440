#include "skills/mounts.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "skills/copies.hpp"
#include "skills/folders.hpp"
#include "skills/records.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Result;

// What the records say about a skill in one place.
struct Mount {
    std::string user;                   // the same text as in the list of copies.hpp
    std::optional<std::string> folder;  // empty: not mounted
};

Mount find_mount(const MountedSkillRecord& record, const MountPlace& place) {
    if (place.agent_id) {
        const std::string id = core::ascii_lower(*place.agent_id);
        return {id == "claude" ? "claude-code" : id, record.folder_for(*place.agent_id)};
    }
    std::error_code error;
    const fs::path real = fs::canonical(place.skills_folder, error);
    const fs::path& path = error ? place.skills_folder : real;
    for (const auto& [known, folder] : record.custom_paths)
        if (is_same_path(known, path)) return {known, folder};
    return {path, std::nullopt};
}

MountedCopies list_copies(const Store& store, const std::string& skill_id, const MountPlace& place,
                          const Mount& mount) {
    MountedCopies copies(store);
    if (mount.folder && !place.skills_folder.empty() && validate_single_segment(*mount.folder, ""))
        copies.adopt(skill_id, place.skills_folder / *mount.folder, mount.user);
    return copies;
}

// Returns the usual name for the folder of a mounted skill. It may already be taken.
Result<std::string> mount_folder_name(std::string_view skill_id, std::string_view relative_path) {
    const auto name = relative_path.substr(relative_path.rfind('/') + 1);
    if (auto folder = validate_single_segment(name, "挂载目录名")) return folder;
    return validate_single_segment(skill_id, "技能 ID");
}

}  // namespace

Result<void> mount_at(const Store& store, const std::string& skill_id, const MountPlace& place) {
    const StagedMeta staged = load_staged_meta(store.paths);
    const auto name = mount_folder_name(skill_id, staged.skills.at(skill_id).relative_path);
    if (!name) return name.error();
    std::error_code error;
    fs::create_directories(place.skills_folder, error);  // the record needs its real path
    if (error) return core::system_error(error.value());
    MountedMeta mounted = load_mounted_meta(store.paths);
    MountedSkillRecord& record = mounted.skills[skill_id];
    const Mount mount = find_mount(record, place);
    MountedCopies copies = list_copies(store, skill_id, place, mount);
    const auto path = copies.put(skill_id, *name, place.skills_folder, mount.user);
    if (!path) return path.error();
    // The agent may have used another folder when it first got the skill. Remove that copy.
    if (const auto moved = copies.take_back(skill_id, mount.user, *path); !moved)
        core::log::warning("earlier copy of a mounted skill left",
                           {{"skill_id", skill_id}, {"error", moved.error().chain()}});

    if (place.agent_id)
        record.set_agent_mount(*place.agent_id, path->filename());
    else
        record.custom_paths.insert_or_assign(mount.user, path->filename());
    record.mounted_at = now_secs(store.clock);
    return save_mounted_meta(store.paths, std::move(mounted));
}

Result<bool> unmount_from(const Store& store, const std::string& skill_id,
                          const MountPlace& place) {
    MountedMeta mounted = load_mounted_meta(store.paths);
    MountedSkillRecord& record = mounted.skills[skill_id];
    const Mount mount = find_mount(record, place);
    // A killed program may have left a copy without a record.
    const auto taken = list_copies(store, skill_id, place, mount).take_back(skill_id, mount.user);
    if (!taken) return taken.error();
    if (!mount.folder) return false;
    if (place.agent_id)
        record.clear_agent_mount(mount.user);
    else
        record.custom_paths.erase(mount.user);
    if (auto saved = save_mounted_meta(store.paths, std::move(mounted)); !saved)
        return saved.error();
    return true;
}

}  // namespace ravo::skills
