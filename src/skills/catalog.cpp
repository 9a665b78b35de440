#include "skills/catalog.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/text.hpp"
#include "skills/clones.hpp"
#include "skills/skill_meta.hpp"
#include "skills/skill_search.hpp"

namespace ravo::skills {
namespace {

// Returns "anthropics-skills__docs--pdf-tools" for the folder "docs/pdf tools".
std::string make_skill_id(std::string_view repo_id, std::string_view relative_path) {
    std::string path(relative_path);
    path = core::replace_all(std::move(path), "/", "--");
    path = core::replace_all(std::move(path), "\\", "--");
    path = core::replace_all(std::move(path), " ", "-");
    return fmt::format("{}__{}", repo_id, path);
}

SkillCatalogItem describe(const FoundSkill& skill, const SkillRepo& repo) {
    SkillCatalogItem item;
    item.id = make_skill_id(repo.id, skill.relative_path);
    if (auto meta = parse_skill_meta(skill.folder / "SKILL.md")) {
        item.name = std::move(meta->name);
        item.description = std::move(meta->description);
    } else {
        item.name = core::to_utf8(skill.folder.filename().string());
    }
    item.repo_id = repo.id;
    item.repo_label = repo.label();
    item.relative_path = skill.relative_path;
    return item;
}

}  // namespace

void SkillCatalogItem::note_mounts(const MountedMeta& all) {
    const auto found = all.skills.find(id);
    if (found == all.skills.end()) return;
    const MountedSkillRecord& record = found->second;
    mounted = !record.mounted_agent_ids().empty();
    mounted_claude = record.claude_folder_name().has_value();
    mounted_codex = record.codex_folder || record.agents.contains("codex");
}

core::Result<SkillCatalog> build_catalog(const Store& store) {
    auto repos = load_repos(store);
    if (!repos) return repos.error();
    sort_repos(*repos);
    const StagedMeta staged = load_staged_meta(store.paths);
    const MountedMeta mounted = load_mounted_meta(store.paths);
    SkillCatalog catalog;
    for (const auto& repo : *repos) {
        if (!repo.enabled || !validate_single_segment(repo.id, "")) continue;
        const auto first = static_cast<std::ptrdiff_t>(catalog.size());
        for (const auto& skill : find_skills(clone_dir(store.paths, repo.id))) {
            SkillCatalogItem item = describe(skill, repo);
            item.staged = staged.skills.contains(item.id);
            item.note_mounts(mounted);
            catalog.push_back(std::move(item));
        }
        std::ranges::stable_sort(catalog.begin() + first, catalog.end(), {},
                                 &SkillCatalogItem::name);
    }
    return catalog;
}

SkillCatalogItem library_item(const std::string& id, const StagedSkillRecord& record,
                              const MountedMeta& mounted) {
    SkillCatalogItem item;
    item.id = id;
    item.name = record.name;
    item.repo_id = item.repo_label = record.repo_id;
    item.relative_path = record.relative_path;
    item.staged = true;
    item.note_mounts(mounted);
    return item;
}

core::Result<SkillCatalog> list_all_skills(const Store& store) {
    auto skills = build_catalog(store);
    if (!skills) return skills;
    const MountedMeta mounted = load_mounted_meta(store.paths);
    for (const auto& [id, record] : load_staged_meta(store.paths).skills)
        if (!core::find_by_id(*skills, id)) skills->push_back(library_item(id, record, mounted));
    return skills;
}

}  // namespace ravo::skills
