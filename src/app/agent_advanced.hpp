// The details of one agent: where it keeps its settings, which skills and plug-ins it has, and the
// text of its configuration file. The user can choose other folders here.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "core/record.hpp"
#include "skills/plugins.hpp"

namespace ravo::app {

struct AgentAdvancedSkill {
    std::string folder;
    std::string name;
    std::optional<std::string> description;
    std::string path;
    std::optional<std::string> ravo_mark;  // "mounted" or in the "library" of the skills store
    std::optional<std::string> ravo_skill_id;
    bool in_library = false;

    static constexpr std::string_view record_name = "AgentAdvancedSkill";
    static constexpr auto fields = core::Fields{
        core::required("folder", &AgentAdvancedSkill::folder),
        core::required("name", &AgentAdvancedSkill::name),
        core::required("description", &AgentAdvancedSkill::description),
        core::required("path", &AgentAdvancedSkill::path),
        core::required("ravo_mark", &AgentAdvancedSkill::ravo_mark),
        core::required("ravo_skill_id", &AgentAdvancedSkill::ravo_skill_id),
        core::required("in_library", &AgentAdvancedSkill::in_library),
    };
};

struct AgentAdvancedConfig {
    std::optional<std::string> path;
    bool exists = false;
    std::optional<std::string> content;
    bool truncated = false;
    std::optional<std::string> error;
    std::vector<std::string> candidates;  // where the file was looked for

    static constexpr std::string_view record_name = "AgentAdvancedConfig";
    static constexpr auto fields = core::Fields{
        core::required("path", &AgentAdvancedConfig::path),
        core::required("exists", &AgentAdvancedConfig::exists),
        core::required("content", &AgentAdvancedConfig::content),
        core::required("truncated", &AgentAdvancedConfig::truncated),
        core::required("error", &AgentAdvancedConfig::error),
        core::required("candidates", &AgentAdvancedConfig::candidates),
    };
};

struct AgentAdvancedView {
    std::string profile_id;
    std::string profile_name;
    std::optional<std::string> settings_root;
    bool settings_root_exists = false;
    std::optional<std::string> skills_dir;
    bool skills_dir_exists = false;
    std::vector<std::string> skills_dirs;
    std::string skill_dirs_text;  // the folders that the user named, as they were written
    std::optional<std::string> plugins_dir;
    bool plugins_dir_exists = false;
    std::vector<AgentAdvancedSkill> skills;
    std::vector<skills::PluginItemView> plugins;
    AgentAdvancedConfig config;

    static constexpr std::string_view record_name = "AgentAdvancedView";
    static constexpr auto fields = core::Fields{
        core::required("profile_id", &AgentAdvancedView::profile_id),
        core::required("profile_name", &AgentAdvancedView::profile_name),
        core::required("settings_root", &AgentAdvancedView::settings_root),
        core::required("settings_root_exists", &AgentAdvancedView::settings_root_exists),
        core::required("skills_dir", &AgentAdvancedView::skills_dir),
        core::required("skills_dir_exists", &AgentAdvancedView::skills_dir_exists),
        core::required("skills_dirs", &AgentAdvancedView::skills_dirs),
        core::required("skill_dirs_text", &AgentAdvancedView::skill_dirs_text),
        core::required("plugins_dir", &AgentAdvancedView::plugins_dir),
        core::required("plugins_dir_exists", &AgentAdvancedView::plugins_dir_exists),
        core::required("skills", &AgentAdvancedView::skills),
        core::required("plugins", &AgentAdvancedView::plugins),
        core::required("config", &AgentAdvancedView::config),
    };
};

core::Result<AgentAdvancedView> get_agent_advanced(AppRuntime& runtime, const std::string& id);

// `path` is the settings folder, which must exist. If it is blank, the program chooses the folder.
// `skill_dirs` are any number of folders, separated by ";", "|" or line ends. A value that is
// missing changes nothing. Nothing is stored when a folder can't be used.
core::Result<AgentAdvancedView> save_agent_advanced_path(
    AppRuntime& runtime, const std::string& id, const std::optional<std::string>& path,
    const std::optional<std::string>& skill_dirs);

}  // namespace ravo::app
