// A takeover profile as the user sees it: its stored fields, and what is true on this machine now.
// For example, it tells whether the agent is installed.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "settings/config.hpp"
#include "takeover/profiles.hpp"

namespace ravo::takeover {

struct TakeoverProfileView {
    std::string id;
    std::string name;
    std::string vendor;
    std::string description;
    std::string protocol;
    bool configured = false;         // the agent is taken over
    bool cli_detected = false;       // the agent's command is installed
    bool settings_detected = false;  // the agent's settings folder exists
    bool discovered = false;         // the command or the settings folder was found
    bool skills_detected = false;    // the agent has a skill folder
    std::optional<std::string> settings_path;
    std::optional<std::string> cli_path;
    std::map<std::string, std::string> env_preview;  // the variables that a takeover would set
    std::map<std::string, std::string> env_vars;     // the stored values, with placeholders
    std::vector<std::string> clear_vars;
    std::vector<std::string> settings_dirs;
    std::vector<std::string> skill_dirs;
    std::optional<std::string> launch_command;
    bool builtin = false;
    bool can_delete = true;
    std::uint64_t skills_count = 0;
    std::uint64_t plugins_count = 0;

    static constexpr std::string_view record_name = "TakeoverProfileView";
    static constexpr auto fields = core::Fields{
        core::required("id", &TakeoverProfileView::id),
        core::required("name", &TakeoverProfileView::name),
        core::required("vendor", &TakeoverProfileView::vendor),
        core::required("description", &TakeoverProfileView::description),
        core::required("protocol", &TakeoverProfileView::protocol),
        core::required("configured", &TakeoverProfileView::configured),
        core::required("cli_detected", &TakeoverProfileView::cli_detected),
        core::required("settings_detected", &TakeoverProfileView::settings_detected),
        core::required("discovered", &TakeoverProfileView::discovered),
        core::required("skills_detected", &TakeoverProfileView::skills_detected),
        core::required("settings_path", &TakeoverProfileView::settings_path),
        core::required("cli_path", &TakeoverProfileView::cli_path),
        core::required("env_preview", &TakeoverProfileView::env_preview),
        core::required("env_vars", &TakeoverProfileView::env_vars),
        core::required("clear_vars", &TakeoverProfileView::clear_vars),
        core::required("settings_dirs", &TakeoverProfileView::settings_dirs),
        core::required("skill_dirs", &TakeoverProfileView::skill_dirs),
        core::required("launch_command", &TakeoverProfileView::launch_command),
        core::required("builtin", &TakeoverProfileView::builtin),
        core::required("can_delete", &TakeoverProfileView::can_delete),
        core::required("skills_count", &TakeoverProfileView::skills_count),
        core::required("plugins_count", &TakeoverProfileView::plugins_count),
    };
};

// Slow, because it reads all skill folders of the agent.
TakeoverProfileView profile_view(const TakeoverProfile& profile, const settings::AppConfig& config,
                                 const User& user);
std::vector<TakeoverProfileView> list_profile_views(const std::filesystem::path& config_dir,
                                                    const settings::AppConfig& config,
                                                    const User& user);

}  // namespace ravo::takeover
