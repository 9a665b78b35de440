#include "skills/import.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "skills/folders.hpp"
#include "skills/keeping.hpp"
#include "skills/records.hpp"
#include "skills/skill_meta.hpp"
#include "takeover/agent_adapters.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

bool contains(const fs::path& folder, const fs::path& other) {
    std::error_code error;
    const fs::path outer = fs::canonical(folder, error), inner = fs::canonical(other, error);
    return !error && std::ranges::mismatch(outer, inner).in1 == outer.end();
}

Result<void> check_new(const StagedMeta& staged, const std::string& id, const std::string& name) {
    for (const auto& [known_id, record] : staged.skills) {
        const auto last = record.relative_path.substr(record.relative_path.rfind('/') + 1);
        if (known_id == id || last == name)
            return Error{fmt::format("中控库已存在该技能：{}", record.name)};
    }
    return {};
}

}  // namespace

Result<LocalSkillView> import_skill_to_library(const Store& store, std::string_view source) {
    std::error_code error;
    auto folder = takeover::expand_home(source, store.user.home);
    if (!folder || !fs::is_directory(*folder, error))
        return Error{fmt::format("技能目录不存在：{}", source)};
    if (!folder->has_filename()) folder = folder->parent_path();
    if (!fs::is_regular_file(*folder / "SKILL.md", error))
        return Error{fmt::format("目录内没有 SKILL.md：{}", folder->string())};
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    if (contains(*folder, store.paths.skills_dir))
        return Error{fmt::format("该目录包含技能库，无法入库：{}", folder->string())};

    std::string name = folder->filename().string();
    if (!core::is_utf8(name)) name = "skill";
    const auto meta = parse_skill_meta(*folder / "SKILL.md");
    const std::string id = "imported__" + make_slug(name, store.clock);

    const auto lock = lock_library(store.paths);
    if (!lock) return lock.error();
    StagedMeta staged = load_staged_meta(store.paths);
    if (auto checked = check_new(staged, id, name); !checked) return checked.error();
    const fs::path copy = store.paths.staged_skill_dir(id);
    if (core::is_entry(copy)) return Error{fmt::format("中控库目录已存在：{}", id)};

    const StagedSkillRecord record{meta ? meta->name : name, "import", name, now_secs(store.clock)};
    staged.skills.insert_or_assign(id, record);
    auto done = replace_dir(*folder, copy);
    if (done) done = save_staged_meta(store.paths, staged);
    if (!done) {
        (void)remove_dir_if_exists(copy);
        return done.error();
    }
    note_installed(store, id);
    LocalSkillView view;
    view.id = id;
    view.name = record.name;
    if (meta) view.description = meta->description;
    view.repo_id = record.repo_id;
    view.repo_label = "从客户端入库";
    view.relative_path = name;
    view.is_local = true;
    return view;
}

}  // namespace ravo::skills
