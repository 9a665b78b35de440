#include "skills/install.hpp"

#include <fmt/format.h>

#include <functional>

#include "core/by_id.hpp"
#include "core/log.hpp"
#include "skills/clones.hpp"
#include "skills/folders.hpp"
#include "skills/keeping.hpp"
#include "skills/mounts.hpp"
#include "skills/skill_meta.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/profiles.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

// Returns the first folder of skills that the agent's profile names. The folder may not exist yet.
Result<fs::path> first_skills_folder(const Store& store, std::string_view agent) {
    const auto profile = takeover::find_profile(store.config_dir, agent);
    if (profile && !profile->skill_dirs.empty())
        if (auto chosen = takeover::expand_home(profile->skill_dirs.front(), store.user.home))
            return *chosen;
    return takeover::canonical_skill_dir(agent, store.user.home);
}

std::vector<std::string> agents_of(MountTarget target) {
    if (target == MountTarget::Claude) return {"claude-code"};
    if (target == MountTarget::Codex) return {"codex"};
    return {"claude-code", "codex"};
}

Result<SkillCatalogItem> copy_from_clone(const Store& store, const std::string& id) {
    const auto catalog = build_catalog(store);
    if (!catalog) return catalog.error();
    const auto* found = core::find_by_id(*catalog, id);
    if (!found) return Error{fmt::format("未找到技能：{}", id)};
    SkillCatalogItem item = *found;

    const auto clone = lock_clone_files(store.paths, item.repo_id);
    if (!clone) return clone.error();
    const fs::path root = clone_dir(store.paths, item.repo_id);
    const CloneBorder border(root);
    const auto source = border.resolve(root / item.relative_path);
    if (!source || !border.resolve(*source / "SKILL.md"))
        return Error{"技能源目录不存在，请先刷新仓库"};

    const auto library = lock_library(store.paths);
    if (!library) return library.error();
    const fs::path folder = store.paths.staged_skill_dir(id);
    const auto made = copy_beside(*source, folder, &border);
    if (!made) return made.error();
    if (auto done = swap_in(*made, folder, place_to_keep(store, id)); !done) return done.error();
    note_installed(store, id);
    const auto meta = parse_skill_meta(*source / "SKILL.md");
    StagedMeta staged = load_staged_meta(store.paths);
    staged.skills.insert_or_assign(
        id, StagedSkillRecord{meta ? meta->name : item.name, item.repo_id, item.relative_path,
                              now_secs(store.clock)});
    if (auto saved = save_staged_meta(store.paths, staged); !saved) return saved.error();
    item.staged = true;
    item.note_mounts(load_mounted_meta(store.paths));
    return item;
}

Result<void> unmount(const Store& store, const std::string& id, MountTarget target) {
    for (const auto& agent : agents_of(target)) {
        const auto folder = first_skills_folder(store, agent);
        const auto done = unmount_from(store, id, {agent, folder ? *folder : fs::path()});
        if (!done) return done.error();
    }
    return {};
}

// Removes the record last, so that the user can try again after a failure.
Result<void> remove_skill(const Store& store, const std::string& id) {
    const auto lock = lock_library(store.paths);
    if (!lock) return lock.error();
    if (auto unmounted = unmount(store, id, MountTarget::Both); !unmounted) return unmounted;
    const fs::path folder = store.paths.staged_skill_dir(id);
    if (auto removed = remove_dir_if_exists(folder, place_to_keep(store, id)); !removed)
        return removed;
    StagedMeta staged = load_staged_meta(store.paths);
    staged.skills.erase(id);
    return save_staged_meta(store.paths, staged);
}

}  // namespace

MountTarget parse_mount_target(const std::optional<std::string>& text) {
    const std::string target = core::lower(core::trim(text.value_or("both")));
    if (target == "claude") return MountTarget::Claude;
    if (target == "codex") return MountTarget::Codex;
    return MountTarget::Both;
}

std::string_view name_of(MountTarget target) {
    if (target == MountTarget::Both) return "Both";
    return target == MountTarget::Claude ? "Claude" : "Codex";
}

Result<SkillCatalogItem> install_skill(const Store& store, std::string_view skill_id) {
    const auto started = store.clock.steady();
    const auto id = validate_single_segment(skill_id, "技能 ID");
    const auto item = id ? copy_from_clone(store, *id) : Result<SkillCatalogItem>(id.error());
    const auto elapsed = elapsed_ms(store.clock, started);
    if (item)
        core::log::info("store skill install succeeded",
                        {{"action", "install"},
                         {"skill_id", skill_id},
                         {"source", fmt::format("{}:{}", item->repo_id, item->relative_path)},
                         {"elapsed_ms", elapsed}});
    else
        core::log::warning("store skill install failed", {{"action", "install"},
                                                          {"skill_id", skill_id},
                                                          {"error", item.error().chain()},
                                                          {"elapsed_ms", elapsed}});
    return item;
}

Result<SkillCatalogItem> mount_skill(const Store& store, std::string_view skill_id,
                                     MountTarget target) {
    const auto id = validate_single_segment(skill_id, "技能 ID");
    if (!id) return id.error();
    const auto lock = lock_library(store.paths);
    if (!lock) return lock.error();
    const StagedMeta staged = load_staged_meta(store.paths);
    const auto found = staged.skills.find(*id);
    if (found == staged.skills.end()) return Error{fmt::format("技能未安装到暂存区：{}", *id)};
    if (!core::is_entry(store.paths.staged_skill_dir(*id)))
        return Error{"暂存目录不存在，请重新安装"};
    for (const auto& agent : agents_of(target)) {
        const auto folder = first_skills_folder(store, agent);
        if (!folder) return folder.error();
        if (auto done = mount_at(store, *id, {agent, *folder}); !done) return done.error();
    }

    return library_item(*id, found->second, load_mounted_meta(store.paths));
}

Result<void> unmount_skill(const Store& store, std::string_view skill_id, MountTarget target) {
    const auto id = validate_single_segment(skill_id, "技能 ID");
    if (!id) return id.error();
    const auto lock = lock_library(store.paths);
    if (!lock) return lock.error();
    if (!load_mounted_meta(store.paths).skills.contains(*id))
        return Error{fmt::format("技能未挂载：{}", *id)};
    return unmount(store, *id, target);
}

Result<void> uninstall_skill(const Store& store, std::string_view skill_id) {
    const auto started = store.clock.steady();
    const auto id = validate_single_segment(skill_id, "技能 ID");
    const auto removed = id ? remove_skill(store, *id) : Result<void>(id.error());
    const auto elapsed = elapsed_ms(store.clock, started);
    if (removed)
        core::log::info("store skill uninstall succeeded",
                        {{"action", "uninstall"}, {"skill_id", skill_id}, {"elapsed_ms", elapsed}});
    else
        core::log::warning("store skill uninstall failed", {{"action", "uninstall"},
                                                            {"skill_id", skill_id},
                                                            {"error", removed.error().chain()},
                                                            {"elapsed_ms", elapsed}});
    return removed;
}

Result<fs::path> resolve_skill_path(const Store& store, std::string_view skill_id, bool staged,
                                    const std::optional<std::string>& client) {
    const auto id = validate_single_segment(skill_id, "技能 ID");
    if (!id) return id.error();
    if (staged) {
        fs::path folder = store.paths.staged_skill_dir(*id);
        if (!core::is_entry(folder)) return Error{"暂存技能不存在"};
        return folder;
    }
    const MountedMeta mounted = load_mounted_meta(store.paths);
    const auto found = mounted.skills.find(*id);
    if (found == mounted.skills.end()) return Error{"技能未挂载"};
    const bool codex = client && core::equal_ignoring_case(*client, "codex");
    const auto name = codex ? found->second.codex_folder : found->second.claude_folder_name();
    if (name) {
        const auto folder = validate_single_segment(*name, "挂载目录名");
        if (!folder) return folder.error();
        const auto skills = first_skills_folder(store, codex ? "codex" : "claude-code");
        if (!skills) return skills.error();
        if (core::is_entry(*skills / *folder)) return *skills / *folder;
    }
    return Error{codex ? "Codex skills 目录中找不到该技能" : "Claude skills 目录中找不到该技能"};
}

}  // namespace ravo::skills
