#include "store/catalog.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "core/log.hpp"
#include "core/text.hpp"
#include "store/clones.hpp"
#include "store/folders.hpp"
#include "store/skill_meta.hpp"

namespace ravo::store {
namespace {

namespace fs = std::filesystem;

// Finds the skills of one clone, in the order of the file system.
class Scan {
public:
    Scan(const fs::path& clone, const SkillRepo& repo)
        : clone_(clone), border_(clone), repo_(repo) {}

    SkillCatalog run() {
        if (const auto real = border_.resolve(clone_)) scan(clone_, *real);
        return std::move(found_);
    }

private:
    // Links can double the folders at every step.
    static constexpr int kMostFolders = 10'000;

    void scan(const fs::path& folder, const fs::path& real) {
        above_.push_back(real);
        std::vector<fs::path> entries;  // an open folder at every level would be too many
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error))
            entries.push_back(entry->path());
        for (const auto& entry : entries) visit(entry);
        above_.pop_back();
    }

    void visit(const fs::path& entry) {
        std::error_code error;
        if (entry.filename() == ".git" || !fs::is_directory(entry, error)) return;
        const auto real = border_.resolve(entry);
        if (!real) {
            core::log::warning("link out of a skill repository passed over",
                               {{"path", entry.string()}});
            return;
        }
        if (std::ranges::find(above_, *real) != above_.end()) return;  // round in a circle
        if (++folders_ > kMostFolders) return;
        if (border_.resolve(entry / "SKILL.md"))
            found_.push_back(item(entry));
        else
            scan(entry, *real);
    }

    SkillCatalogItem item(const fs::path& folder) const {
        SkillCatalogItem item;
        item.relative_path =
            core::replace_all(core::to_utf8(folder.lexically_relative(clone_).string()), "\\", "/");
        item.id = make_skill_id(repo_.id, item.relative_path);
        if (auto meta = parse_skill_meta(folder / "SKILL.md")) {
            item.name = std::move(meta->name);
            item.description = std::move(meta->description);
        } else {
            item.name = core::to_utf8(folder.filename().string());
        }
        item.repo_id = repo_.id;
        item.repo_label = repo_.label();
        return item;
    }

    const fs::path clone_;
    const CloneBorder border_;
    const SkillRepo& repo_;
    std::vector<fs::path> above_;
    int folders_ = 0;
    SkillCatalog found_;
};

}  // namespace

void SkillCatalogItem::set_flags(const MountFlags& flags) {
    mounted = flags.mounted;
    mounted_claude = flags.mounted_claude;
    mounted_codex = flags.mounted_codex;
}

std::string make_skill_id(std::string_view repo_id, std::string_view relative_path) {
    std::string path(relative_path);
    path = core::replace_all(std::move(path), "/", "--");
    path = core::replace_all(std::move(path), "\\", "--");
    path = core::replace_all(std::move(path), " ", "-");
    return fmt::format("{}__{}", repo_id, path);
}

core::Result<SkillCatalog> build_catalog(const Store& store) {
    const auto repos = load_repos(store);
    if (!repos) return repos.error();
    const StagedMeta staged = load_staged_meta(store.paths);
    const MountedMeta mounted = load_mounted_meta(store.paths);

    struct Weighted {
        std::int32_t weight;
        SkillCatalogItem item;
    };
    std::vector<Weighted> found;
    for (const auto& repo : *repos) {
        if (!repo.enabled || !validate_single_segment(repo.id, "")) continue;
        for (auto& item : Scan(clone_dir(store.paths, repo.id), repo).run()) {
            item.staged = staged.skills.contains(item.id);
            item.set_flags(mount_flags(mounted, item.id));
            found.push_back({repo.weight, std::move(item)});
        }
    }
    std::ranges::stable_sort(found, [](const Weighted& a, const Weighted& b) {
        return std::tie(b.weight, a.item.repo_label, a.item.name) <
               std::tie(a.weight, b.item.repo_label, b.item.name);
    });
    SkillCatalog catalog;
    for (auto& [weight, item] : found) catalog.push_back(std::move(item));
    return catalog;
}

}  // namespace ravo::store
