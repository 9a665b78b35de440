#include "takeover/profile_view.hpp"

#include <algorithm>

#include "core/text.hpp"
#include "takeover/skill_dirs.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {

namespace fs = std::filesystem;

TakeoverProfileView profile_view(const TakeoverProfile& profile, const settings::AppConfig& config,
                                 const User& user) {
    const auto settings = resolved_settings_path(profile, user);
    const auto cli = resolve_cli_path(profile, user);
    std::error_code error;
    TakeoverProfileView view;
    view.id = profile.id;
    view.name = profile.name;
    view.vendor = profile.vendor;
    view.description = profile.description;
    view.protocol = profile.protocol;
    view.configured = config.is_taken_over(profile.id);
    view.cli_detected = cli.has_value();
    view.settings_detected = settings && fs::is_directory(*settings, error);
    view.discovered = view.cli_detected || view.settings_detected;
    for (const auto& folder : collect_skill_dirs(profile, user)) {
        view.skills_detected = true;
        view.skills_count += count_skills_in_dir(folder);
    }
    view.settings_path = display_settings_path(profile, user);
    if (cli) view.cli_path = core::to_utf8(cli->string());
    view.env_preview = resolve_env(config, profile.env_vars);
    view.env_vars = profile.env_vars;
    view.clear_vars = profile.clear_vars;
    view.settings_dirs = profile.settings_dirs;
    view.skill_dirs = profile.skill_dirs;
    view.launch_command = profile.launch_command;
    view.builtin = profile.builtin;
    view.plugins_count = count_profile_plugins(profile, user);
    return view;
}

std::vector<TakeoverProfileView> list_profile_views(const fs::path& config_dir,
                                                    const settings::AppConfig& config,
                                                    const User& user) {
    std::vector<TakeoverProfileView> views;
    for (const auto& profile : all_profiles(config_dir))
        views.push_back(profile_view(profile, config, user));
    return views;
}

}  // namespace ravo::takeover
