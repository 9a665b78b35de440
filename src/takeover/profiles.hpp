// Takeover profiles: what the user can decide about the takeover of a coding agent. A profile names
// the variables to set and to clear, the agent's settings and skill folders, and the command that
// starts the agent.
//
// Four profiles are built in. The user can change them, delete them and add others. The file
// "takeover-profiles.json" in the configuration directory holds the user's changes. Both programs
// edit this file, so the functions here read it again in each call.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/error.hpp"
#include "core/record.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

struct TakeoverProfile {
    std::string id;  // upper and lower case are the same
    std::string name;
    std::string vendor;
    std::string description;
    std::string protocol;                         // "anthropic", "openai" or the user's own word
    std::map<std::string, std::string> env_vars;  // resolve_env() fills in the placeholders
    std::vector<std::string> clear_vars;
    std::vector<std::string> settings_dirs;    // the first one that exists is used
    std::optional<std::string> settings_path;  // the user's choice, used instead
    std::vector<std::string> skill_dirs;
    std::optional<std::string> launch_command;
    bool builtin = false;

    static constexpr std::string_view record_name = "TakeoverProfile";
    static constexpr auto fields = core::Fields{
        core::required("id", &TakeoverProfile::id),
        core::required("name", &TakeoverProfile::name),
        core::required("vendor", &TakeoverProfile::vendor),
        core::required("description", &TakeoverProfile::description),
        core::required("protocol", &TakeoverProfile::protocol),
        core::defaulted("env_vars", &TakeoverProfile::env_vars),
        core::defaulted("clear_vars", &TakeoverProfile::clear_vars),
        core::defaulted("settings_dirs", &TakeoverProfile::settings_dirs),
        core::defaulted("settings_path", &TakeoverProfile::settings_path),
        core::defaulted("skill_dirs", &TakeoverProfile::skill_dirs),
        core::defaulted("launch_command", &TakeoverProfile::launch_command),
        core::defaulted("builtin", &TakeoverProfile::builtin),
    };
};

std::vector<TakeoverProfile> builtin_profiles();

// Returns the built-in profiles that the user has not deleted, with the user's changes. The user's
// own profiles follow.
std::vector<TakeoverProfile> all_profiles(const std::filesystem::path& config_dir);
std::optional<TakeoverProfile> find_profile(const std::filesystem::path& config_dir,
                                            std::string_view id);

// Stores a profile. It replaces the stored profile with the same id. A built-in profile with this
// id no longer counts as deleted.
core::Result<void> upsert_profile(const std::filesystem::path& config_dir,
                                  const TakeoverProfile& profile);
core::Result<void> delete_profile(const std::filesystem::path& config_dir, std::string_view id);
// Brings back a built-in profile that the user deleted.
core::Result<void> restore_builtin_profile(const std::filesystem::path& config_dir,
                                           std::string_view id);

// Stores the user's choice of a settings folder in the profile. A blank text removes the choice.
void choose_settings(TakeoverProfile& profile, std::string_view folder);
// Does the same as choose_settings(), but in a stored profile. Returns the changed profile.
core::Result<TakeoverProfile> set_settings_path(const std::filesystem::path& config_dir,
                                                std::string_view id,
                                                const std::optional<std::string>& path);

// Refuses ids that can't be part of a file name. Also refuses names of variables that are not safe
// in a shell file.
core::Result<void> check_names(const TakeoverProfile& profile);

// Returns the variables that a takeover removes, sorted by name. Besides those of the profile,
// these are variables that the agent would use instead of the gateway's.
std::vector<std::string> cleared_vars(const TakeoverProfile& profile);

// Returns the agent's settings folder, if it is known.
std::optional<std::filesystem::path> resolved_settings_path(const TakeoverProfile& profile,
                                                            const User& user);
// Returns the settings folder as a text for the user. A folder that the user chose is shown as the
// user wrote it.
std::optional<std::string> display_settings_path(const TakeoverProfile& profile, const User& user);
// Returns the path of the command that starts the agent, if it is installed.
std::optional<std::filesystem::path> resolve_cli_path(const TakeoverProfile& profile,
                                                      const User& user);

}  // namespace ravo::takeover
