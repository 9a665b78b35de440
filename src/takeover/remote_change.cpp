#include "takeover/remote_change.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "takeover/agent_adapters.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;
using Folders = std::vector<std::string>;

// Whether a variable holds an address, a key or a model of an agent.
bool is_agent_variable(std::string_view name) {
    constexpr std::string_view kModels[] = {"ANTHROPIC_MODEL",
                                            "ANTHROPIC_SMALL_FAST_MODEL",
                                            "ANTHROPIC_DEFAULT_OPUS_MODEL",
                                            "ANTHROPIC_DEFAULT_SONNET_MODEL",
                                            "ANTHROPIC_DEFAULT_HAIKU_MODEL",
                                            "CLAUDE_CODE_SUBAGENT_MODEL",
                                            "OPENAI_MODEL",
                                            "GEMINI_MODEL"};
    const auto lists = [&](const auto& names) {
        return std::ranges::find(names, name) != std::end(names);
    };
    // A marker that ends in "_" is the beginning of many names, and not itself a variable.
    return lists(kModels) ||
           (!name.ends_with('_') && std::ranges::any_of(agent_adapters(), [&](const auto& agent) {
               return lists(agent.clear_vars) || lists(agent.env_markers) ||
                      std::ranges::any_of(agent.env_vars, [&](const auto& variable) {
                          return variable.first == name;
                      });
           }));
}

// Returns the same path for all spellings of a folder. For "~/a//b/../c/" it is "/home/me/a/c".
fs::path settled(std::string_view folder, const User& user) {
    const auto path = expand_home(folder, user.home);
    const fs::path normal = path ? path->lexically_normal() : fs::path();
    return normal.has_filename() ? normal : normal.parent_path();
}

bool lists_folder(const auto& folders, std::string_view folder, const User& user) {
    return std::ranges::any_of(folders, [&](std::string_view known) {
        return settled(known, user) == settled(folder, user);
    });
}

Result<void> refused(std::string_view what, std::string_view value) {
    return Error{fmt::format("从其他机器不能设置{}「{}」，请在本机操作", what, value)};
}

}  // namespace

Result<void> check_remote_change(const TakeoverProfile& wanted,
                                 const std::optional<TakeoverProfile>& stored, const User& user) {
    const TakeoverProfile before = stored.value_or(TakeoverProfile());
    for (const auto& variable : wanted.env_vars)
        if (!is_agent_variable(variable.first) &&
            std::ranges::find(before.env_vars, variable) == before.env_vars.end())
            return refused("变量", variable.first);
    for (const auto& name : wanted.clear_vars)
        if (!is_agent_variable(name) &&
            std::ranges::find(before.clear_vars, name) == before.clear_vars.end())
            return refused("变量", name);

    for (const auto& folder : wanted.skill_dirs)
        if (!lists_folder(before.skill_dirs, folder, user) &&
            std::ranges::none_of(agent_adapters(), [&](const auto& agent) {
                return lists_folder(agent.skill_dirs, folder, user);
            }))
            return refused("技能目录", folder);

    // RAVO also writes skills into the settings folder, so this folder is checked, too.
    Folders settings = wanted.settings_dirs;
    if (wanted.settings_path) settings.push_back(*wanted.settings_path);
    for (const auto& folder : settings)
        if (!lists_folder(before.settings_dirs, folder, user) &&
            !lists_folder(Folders{before.settings_path.value_or("")}, folder, user) &&
            std::ranges::none_of(agent_adapters(), [&](const auto& agent) {
                return lists_folder(agent.settings_dirs, folder, user);
            }))
            return refused("配置目录", folder);
    return {};
}

Result<void> check_remote_skill_folder(const fs::path& folder, const User& user) {
    const fs::path path = settled(folder.string(), user);
    const std::string owner = path.parent_path().filename(), name = path.filename();
    const bool known = std::ranges::any_of(agent_adapters(), [&](const auto& agent) {
        return lists_folder(agent.skill_dirs, folder.string(), user) ||
               std::ranges::find(agent.project_skill_dirs, owner + "/" + name) !=
                   agent.project_skill_dirs.end();
    });
    return known ? Result<void>() : refused("技能目录", folder.string());
}

}  // namespace ravo::takeover
