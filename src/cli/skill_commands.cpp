#include <algorithm>

#include "cli/commands.hpp"
#include "cli/program.hpp"
#include "core/by_id.hpp"
#include "platform/spawn.hpp"
#include "settings/config_store.hpp"
#include "skills/install.hpp"
#include "skills/repo_sync.hpp"

namespace ravo::cli {
namespace {

namespace fs = std::filesystem;
using core::Result, skills::SkillCatalogItem, skills::Store;

Result<Store> open_store(const Program& program) {
    const auto config =
        settings::ConfigStore::load_or_init_config(program.environment, program.user);
    if (!config) return config.error();
    return Store{(*config)->paths().config_dir,
                 {program.user.home.value_or(fs::path()), program.environment}};
}

void print_item(const SkillCatalogItem& item, std::string_view last) {
    print("{} | {} | {}", core::printable(item.id), core::printable(item.name), last);
}

std::string mount_label(const SkillCatalogItem& item) {
    if (!item.mounted) return "未挂载";
    if (item.mounted_claude && item.mounted_codex) return "已挂载(claude+codex)";
    if (item.mounted_claude) return "已挂载(claude)";
    return item.mounted_codex ? "已挂载(codex)" : "已挂载";
}

void print_head(const fs::path& skill_md) {
    constexpr std::size_t kLines = 30;
    std::error_code error;
    if (!fs::is_regular_file(skill_md, error)) return;
    const auto text = core::read_file(skill_md);
    if (!text || !core::is_utf8(*text)) return;
    auto lines = core::split(*text, '\n');
    if (lines.back().empty()) lines.pop_back();
    print("\n--- SKILL.md 前 30 行 ---");
    for (std::size_t i = 0; i < std::min(lines.size(), kLines); ++i)
        print("{}", core::printable(core::trim_end(lines[i], '\r')));
}

using Keywords = std::vector<std::string>;

// Returns search words for the languages of a project, judged by its files.
Keywords detect_project_keywords(const fs::path& folder) {
    static const struct {
        std::string_view file;  // "*" stands for any beginning
        Keywords keywords;
    } kMarkers[] = {
        {"package.json", {"javascript", "typescript", "node", "react", "vue"}},
        {"cargo.toml", {"rust", "cargo"}},
        {"go.mod", {"go", "golang"}},
        {"pyproject.toml", {"python"}},
        {"requirements.txt", {"python"}},
        {"pom.xml", {"java", "maven"}},
        {"build.gradle", {"java", "gradle", "android"}},
        {"gemfile", {"ruby"}},
        {"composer.json", {"php"}},
        {"*.csproj", {"csharp", "dotnet", ".net"}},
        {"tsconfig.json", {"typescript"}},
    };
    Keywords files, found;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        files.push_back(core::lower(entry->path().filename().string()));
    for (const auto& marker : kMarkers) {
        const bool there = std::ranges::any_of(files, [&](const std::string& file) {
            return marker.file.starts_with('*') ? file.ends_with(marker.file.substr(1))
                                                : file == marker.file;
        });
        if (!there) continue;
        for (const auto& keyword : marker.keywords)
            if (std::ranges::find(found, keyword) == found.end()) found.push_back(keyword);
    }
    return found;
}

std::ptrdiff_t count_matches(const SkillCatalogItem& item, const Keywords& keywords) {
    const std::string text =
        core::lower(item.id + " " + item.name + " " + item.description.value_or(""));
    return std::ranges::count_if(
        keywords, [&](const auto& keyword) { return core::contains(text, keyword); });
}

}  // namespace

Result<void> skill_search(Program& program) {
    const auto store = open_store(program);
    if (!store) return store.error();
    platform::end_commands_with_program();
    (void)skills::ensure_preferred_repo_cached(*store);  // else old clones are used
    const auto repos = skills::load_repos(*store);
    if (!repos) return repos.error();
    if (std::ranges::none_of(*repos, &skills::SkillRepo::enabled)) {
        print("暂无可用技能仓库，请先在 RAVO 客户端添加");
        return {};
    }
    const auto catalog = skills::build_catalog(*store);
    if (!catalog) return catalog.error();
    const std::string& keyword = *program.arguments.text("KEYWORD");
    bool any = false;
    for (const auto& item : *catalog) {
        const auto has = [&](const std::string& text) {
            return core::contains(core::lower(text), core::lower(keyword));
        };
        if (!has(item.name) && !has(item.id) && !(item.description && has(*item.description)))
            continue;
        any = true;
        print_item(item, core::printable(item.repo_label));
        if (item.description) print("  {}", core::printable(*item.description));
    }
    if (!any) print("未找到匹配 \"{}\" 的技能", keyword);
    return {};
}

Result<void> skill_list(Program& program) {
    const auto store = open_store(program);
    if (!store) return store.error();
    const auto skills = skills::list_all_skills(*store);
    if (!skills) return skills.error();
    bool any = false;
    for (const auto& item : *skills) {
        if (!item.staged) continue;
        any = true;
        print_item(item, mount_label(item));
    }
    if (!any) print("暂无已安装技能");
    return {};
}

Result<void> skill_info(Program& program) {
    const std::string& id = *program.arguments.text("SKILL_ID");
    const auto store = open_store(program);
    if (!store) return store.error();
    const auto skills = skills::list_all_skills(*store);
    if (!skills) return skills.error();
    const auto* item = core::find_by_id(*skills, id);
    if (!item) {
        print("未找到技能：{}", id);
        return {};
    }
    print("ID: {}", core::printable(item->id));
    print("名称: {}", core::printable(item->name));
    print("来源: {}", core::printable(item->repo_label));
    print("路径: {}", core::printable(item->relative_path));
    if (item->description) print("描述: {}", core::printable(*item->description));
    print_head(store->paths.staged_skill_dir(item->id) / "SKILL.md");
    return {};
}

Result<void> skill_install(Program& program) {
    const std::string& id = *program.arguments.text("SKILL_ID");
    const auto store = open_store(program);
    if (!store) return store.error();
    const auto installed = skills::install_skill(*store, id);
    if (!installed) return installed.error();
    print("已安装：{}", id);
    return {};
}

Result<void> skill_uninstall(Program& program) {
    const std::string& id = *program.arguments.text("SKILL_ID");
    const auto store = open_store(program);
    if (!store) return store.error();
    if (auto removed = skills::uninstall_skill(*store, id); !removed) return removed;
    print("已卸载：{}", id);
    return {};
}

Result<void> skill_mount(Program& program) {
    const std::string& id = *program.arguments.text("SKILL_ID");
    const auto store = open_store(program);
    if (!store) return store.error();
    const auto target = skills::parse_mount_target(*program.arguments.text("target"));
    const auto mounted = skills::mount_skill(*store, id, target);
    if (!mounted) return mounted.error();
    print("已挂载 {} 到 {}", id, skills::name_of(target));
    return {};
}

Result<void> skill_suggest(Program& program) {
    const auto store = open_store(program);
    if (!store) return store.error();
    std::error_code error;
    const fs::path folder = fs::current_path(error);
    if (error) return core::system_error(error.value());
    const auto catalog = skills::build_catalog(*store);
    if (!catalog) return catalog.error();
    const Keywords keywords = detect_project_keywords(folder);
    if (keywords.empty()) {
        print("当前目录无明显项目特征，未给出建议");
        return {};
    }
    print("检测到项目特征: {}", core::join(keywords, ", "));

    struct Suggestion {
        std::ptrdiff_t score;
        const SkillCatalogItem* item;
    };
    std::vector<Suggestion> suggestions;
    for (const auto& item : *catalog)
        if (const auto score = count_matches(item, keywords); score > 0 && !item.staged)
            suggestions.push_back({score, &item});
    std::ranges::stable_sort(suggestions, std::ranges::greater(), &Suggestion::score);
    if (suggestions.size() > 5) suggestions.resize(5);
    print("{}", suggestions.empty() ? "未找到匹配当前项目特征的技能" : "推荐技能：");
    for (const auto& [score, item] : suggestions)
        print("  [score={}] {} | {}", score, core::printable(item->id),
              core::printable(item->name));
    return {};
}

}  // namespace ravo::cli
