// How each coding agent is taken over, as far as the user can decide it: the variables to set and
// to clear, its settings and skill folders, the command that starts it.
//
// Four profiles are built in. The user can change one (the change is stored and laid over it),
// delete one, or add others. They are kept in "takeover-profiles.json" in the configuration
// directory, which both programs edit, so it is read afresh for every question.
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
    std::string id;  // letter case doesn't matter
    std::string name;
    std::string vendor;
    std::string description;
    std::string protocol;                         // "anthropic", "openai" or the user's own word
    std::map<std::string, std::string> env_vars;  // values as resolve_env takes them
    std::vector<std::string> clear_vars;
    std::vector<std::string> settings_dirs;    // the first that exists is in use,
    std::optional<std::string> settings_path;  // unless the user chose one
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

// The built-in ones that are left, with the user's changes, then the user's own.
std::vector<TakeoverProfile> all_profiles(const std::filesystem::path& config_dir);
std::optional<TakeoverProfile> find_profile(const std::filesystem::path& config_dir,
                                            std::string_view id);

// Adds a profile or replaces the one with its id, and brings back a deleted built-in one.
core::Result<void> upsert_profile(const std::filesystem::path& config_dir,
                                  const TakeoverProfile& profile);
core::Result<void> delete_profile(const std::filesystem::path& config_dir, std::string_view id);
// Brings back a built-in one that was deleted.
core::Result<void> restore_builtin_profile(const std::filesystem::path& config_dir,
                                           std::string_view id);

// Chooses the settings folder, or leaves the choice to the program when the text is blank.
void choose_settings(TakeoverProfile& profile, std::string_view folder);
// The same in a stored profile. Answers the changed one.
core::Result<TakeoverProfile> set_settings_path(const std::filesystem::path& config_dir,
                                                std::string_view id,
                                                const std::optional<std::string>& path);

// Names of variables end up in shell files and those of agents in names of files, so only plain
// ones are accepted.
core::Result<void> check_names(const TakeoverProfile& profile);

// The variables that a takeover removes, in the order of their names: those of the profile and
// those that would outdo the gateway's in any case.
std::vector<std::string> cleared_vars(const TakeoverProfile& profile);

// The settings folder in use, if there is one.
std::optional<std::filesystem::path> resolved_settings_path(const TakeoverProfile& profile,
                                                            const User& user);
// The same for display: a chosen one as the user wrote it.
std::optional<std::string> display_settings_path(const TakeoverProfile& profile, const User& user);
// Where the command that starts the agent is installed.
std::optional<std::filesystem::path> resolve_cli_path(const TakeoverProfile& profile,
                                                      const User& user);

}  // namespace ravo::takeover
