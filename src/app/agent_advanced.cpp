#include "app/agent_advanced.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "skills/records.hpp"
#include "skills/skill_meta.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/plugins.hpp"
#include "takeover/profiles.hpp"
#include "takeover/skill_dirs.hpp"

namespace ravo::app {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;
using skills::Store, takeover::TakeoverProfile;

constexpr std::size_t kShownCharacters = 200'000;

std::string display(const fs::path& path) {
    return core::to_utf8(path.string());
}

bool is_folder(const std::optional<fs::path>& path) {
    std::error_code error;
    return path && fs::is_directory(*path, error);
}

// Returns the folders in a folder, without hidden ones.
Result<std::vector<fs::path>> folders_in(const fs::path& folder) {
    std::vector<fs::path> folders;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        if (!entry->path().filename().string().starts_with('.') && is_folder(entry->path()))
            folders.push_back(entry->path());
    if (error) return core::system_error(error.value());
    std::ranges::sort(folders);
    return folders;
}

// ---- Skills

// Finds the store's id of a skill by the name of its folder.
struct StoredSkills {
    std::map<std::string, std::string> mounted, library;
};

StoredSkills stored_skills(const Store& store, const TakeoverProfile& agent) {
    StoredSkills skills;
    for (const auto& [id, record] : skills::load_mounted_meta(store.paths).skills)
        if (const auto folder = record.folder_for(agent.id)) skills.mounted.emplace(*folder, id);
    for (const auto& [id, record] : skills::load_staged_meta(store.paths).skills) {
        skills.library.emplace(record.relative_path.substr(record.relative_path.rfind('/') + 1),
                               id);
        skills.library.insert_or_assign(id, id);
    }
    return skills;
}

AgentAdvancedSkill describe_skill(const fs::path& folder, const StoredSkills& stored) {
    AgentAdvancedSkill skill;
    skill.folder = display(folder.filename());
    skill.path = display(folder);
    const auto meta = skills::parse_skill_meta(folder / "SKILL.md");
    skill.name = meta ? meta->name : skill.folder;
    if (meta) skill.description = meta->description;
    for (const auto& [mark, skills] :
         {std::pair("mounted", &stored.mounted), std::pair("library", &stored.library)})
        if (const auto found = skills->find(skill.folder);
            found != skills->end() && !skill.in_library) {
            skill.ravo_mark = mark;
            skill.ravo_skill_id = found->second;
            skill.in_library = true;
        }
    return skill;
}

// When a skill is in two folders, the agent only reads the first one.
std::vector<AgentAdvancedSkill> list_skills(const std::vector<fs::path>& folders,
                                            const StoredSkills& stored) {
    std::vector<AgentAdvancedSkill> skills;
    std::vector<std::string> names;
    for (const auto& folder : folders) {
        const auto found = folders_in(folder);
        if (!found) continue;
        for (const auto& skill : *found) {
            std::error_code error;
            const std::string name = display(skill.filename());
            if (core::lists_ignoring_case(names, name) ||
                !fs::is_regular_file(skill / "SKILL.md", error))
                continue;
            names.push_back(name);
            skills.push_back(describe_skill(skill, stored));
        }
    }
    std::ranges::stable_sort(skills, {}, [](const auto& skill) { return core::lower(skill.name); });
    return skills;
}

// ---- Plug-ins and configuration

bool speaks_anthropic(const TakeoverProfile& agent) {
    return core::contains(core::ascii_lower(agent.protocol), "anthropic");
}

std::optional<fs::path> plugins_folder(const TakeoverProfile& agent,
                                       const std::optional<fs::path>& settings,
                                       const takeover::User& user) {
    if (settings && is_folder(*settings / "plugins")) return *settings / "plugins";
    const std::string id = core::ascii_lower(agent.id);
    if (id != "claude" && id != "claude-code" && !speaks_anthropic(agent)) return std::nullopt;
    const auto folder = skills::claude_plugins_dir(user);
    return folder ? std::optional(*folder) : std::nullopt;
}

std::vector<fs::path> config_candidates(const TakeoverProfile& agent,
                                        const std::optional<fs::path>& settings,
                                        const fs::path& home) {
    const auto* adapter = takeover::by_id(agent.id);
    const std::string id = core::ascii_lower(agent.id);
    const bool codex = agent.launch_command == "codex" ||
                       takeover::config_of(agent.id, agent.launch_command).kind == "codex_toml";
    const bool claude = adapter ? adapter->id == "claude-code"
                                : core::contains(id, "claude") || speaks_anthropic(agent);
    std::vector<std::string_view> names = {"settings.json", "config.toml", "config.json"};
    if (codex)
        names = {"config.toml", "config.json"};
    else if (claude)
        names = {"settings.json", "settings.local.json", ".claude.json"};
    else if (core::contains(id, "cursor"))
        names = {"argv.json", "mcp.json"};

    std::vector<fs::path> files;
    for (const auto name : names)
        if (settings) files.push_back(*settings / name);
    for (const auto path :
         {adapter ? adapter->config.path : std::string_view(),
          codex ? std::string_view("~/.codex/config.toml") : std::string_view(),
          claude ? std::string_view("~/.claude/settings.json") : std::string_view()})
        if (const auto file = takeover::expand_home(path, home)) files.push_back(*file);
    std::ranges::sort(files, {}, [](const fs::path& file) { return file.string(); });
    const auto repeated = std::ranges::unique(files);
    files.erase(repeated.begin(), repeated.end());
    return files;
}

AgentAdvancedConfig show_config(const std::vector<fs::path>& candidates) {
    AgentAdvancedConfig config;
    for (const auto& file : candidates) config.candidates.push_back(display(file));
    const auto file = std::ranges::find_if(candidates, [](const fs::path& candidate) {
        std::error_code error;
        return fs::is_regular_file(candidate, error);
    });
    if (file == candidates.end()) {
        config.error = "未找到配置文件";
        return config;
    }
    config.path = display(*file);
    config.exists = true;
    const auto text = core::read_file(*file);
    if (!text || !core::is_utf8(*text)) {
        config.error =
            fmt::format("读取失败：{}", text ? "文件不是有效的 UTF-8 文本" : text.error().message);
        return config;
    }
    config.content = core::first_characters(*text, kShownCharacters);
    config.truncated = config.content->size() < text->size();
    if (config.truncated) *config.content += "\n\n…（内容过长已截断）";
    return config;
}

// ---- Folders that the user chooses

std::vector<std::string> split_folders(const std::string& text) {
    std::vector<std::string> folders;
    const std::string lines = core::replace_all(core::replace_all(text, ";", "\n"), "|", "\n");
    for (const auto line : core::split(lines, '\n'))
        if (const auto folder = core::trim(line); !folder.empty()) folders.emplace_back(folder);
    return folders;
}

Result<fs::path> resolve(const std::string& folder, const fs::path& home) {
    const auto path = takeover::expand_home(folder, home);
    if (!path) return Error{fmt::format("无法解析路径：{}", folder)};
    std::error_code error;
    if (fs::exists(*path, error) && !fs::is_directory(*path, error))
        return Error{fmt::format("不是目录：{}", path->string())};
    return *path;
}

}  // namespace

Result<AgentAdvancedView> get_agent_advanced(AppRuntime& runtime, const std::string& id) {
    const Store store{runtime.config_dir(), runtime.user()};
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    const auto agent = takeover::find_profile(store.config_dir, id);
    if (!agent) return Error{fmt::format("未找到 Agent：{}", id)};
    const auto settings = takeover::resolved_settings_path(*agent, store.user);
    const auto skill_folders = takeover::collect_skill_dirs(*agent, store.user);
    const auto plugins = plugins_folder(*agent, settings, store.user);

    AgentAdvancedView view;
    view.profile_id = agent->id;
    view.profile_name = agent->name;
    if (settings) view.settings_root = display(*settings);
    view.settings_root_exists = is_folder(settings);
    for (const auto& folder : skill_folders) view.skills_dirs.push_back(display(folder));
    if (!skill_folders.empty()) view.skills_dir = view.skills_dirs.front();
    view.skills_dir_exists = !skill_folders.empty();  // other folders are not used
    view.skill_dirs_text = core::join(agent->skill_dirs, ";");
    if (plugins) view.plugins_dir = display(*plugins);
    view.plugins_dir_exists = is_folder(plugins);
    view.skills = list_skills(skill_folders, stored_skills(store, *agent));
    if (view.plugins_dir_exists) {
        const auto found = takeover::plugins_in(*plugins);
        if (!found) return found.error();
        for (const auto& plugin : *found)
            view.plugins.push_back({plugin.name, display(plugin.folder), {}});
    }
    view.config = show_config(config_candidates(*agent, settings, store.user.home));
    return view;
}

Result<AgentAdvancedView> save_agent_advanced_path(AppRuntime& runtime, const std::string& id,
                                                   const std::optional<std::string>& path,
                                                   const std::optional<std::string>& skill_dirs) {
    auto agent = takeover::find_profile(runtime.config_dir(), id);
    if (!agent) return Error{"未找到 Agent"};
    const fs::path home = runtime.user().home;
    if (const std::string chosen(core::trim(path.value_or(""))); !chosen.empty()) {
        const auto folder = resolve(chosen, home);
        if (!folder) return folder.error();
        if (!is_folder(*folder)) return Error{fmt::format("目录不存在：{}", folder->string())};
    }
    if (path) takeover::choose_settings(*agent, *path);
    if (skill_dirs) {
        agent->skill_dirs = split_folders(*skill_dirs);
        for (const auto& folder : agent->skill_dirs)
            if (auto resolved = resolve(folder, home); !resolved) return resolved.error();
    }
    if (auto stored = takeover::upsert_profile(runtime.config_dir(), *agent); !stored)
        return stored.error();
    return get_agent_advanced(runtime, id);
}

}  // namespace ravo::app
