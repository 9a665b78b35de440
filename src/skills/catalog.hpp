// Lists all skills: those in the clones of enabled repositories, and all others in the library.
// Everything is read from the disk each time.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "skills/records.hpp"
#include "skills/repos.hpp"

namespace ravo::skills {

struct SkillCatalogItem {
    std::string id;
    std::string name;
    std::optional<std::string> description;
    std::string repo_id;
    std::string repo_label;
    std::string relative_path;  // the path in the clone, with "/" between folders
    bool staged = false;        // true when the skill is in the library
    bool mounted = false;       // true when any agent has the skill
    bool mounted_claude = false;
    bool mounted_codex = false;

    void note_mounts(const MountedMeta& all);

    static constexpr std::string_view record_name = "SkillCatalogItem";
    static constexpr auto fields = core::Fields{
        core::required("id", &SkillCatalogItem::id),
        core::required("name", &SkillCatalogItem::name),
        core::optional("description", &SkillCatalogItem::description),
        core::required("repo_id", &SkillCatalogItem::repo_id),
        core::required("repo_label", &SkillCatalogItem::repo_label),
        core::required("relative_path", &SkillCatalogItem::relative_path),
        core::required("staged", &SkillCatalogItem::staged),
        core::required("mounted", &SkillCatalogItem::mounted),
        core::required("mounted_claude", &SkillCatalogItem::mounted_claude),
        core::required("mounted_codex", &SkillCatalogItem::mounted_codex),
    };
};

using SkillCatalog = std::vector<SkillCatalogItem>;

// Sorted by the weight of the repository, then by its label, then by the skill's name.
core::Result<SkillCatalog> build_catalog(const Store& store);

// Returns a skill of the library. Its repository is not needed.
SkillCatalogItem library_item(const std::string& id, const StagedSkillRecord& record,
                              const MountedMeta& mounted);
// Returns the catalogue, followed by skills that are only in the library. Those are the user's own
// skills, skills from other addresses, and skills that were removed from their repository.
core::Result<SkillCatalog> list_all_skills(const Store& store);

}  // namespace ravo::skills
