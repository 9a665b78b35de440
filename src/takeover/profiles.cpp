#include "takeover/profiles.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "core/shared_store.hpp"
#include "core/text.hpp"
#include "platform/processes.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/shell_files.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;

struct StoredProfiles {
    std::vector<TakeoverProfile> profiles;
    std::vector<std::string> deleted_builtin_ids;

    static constexpr std::string_view record_name = "ProfileStore";
    static constexpr auto fields = core::Fields{
        core::defaulted("profiles", &StoredProfiles::profiles),
        core::defaulted("deleted_builtin_ids", &StoredProfiles::deleted_builtin_ids),
    };
};

struct ProfileStore : StoredProfiles {
    static constexpr std::string_view file_name = "takeover-profiles.json";
    static constexpr core::StoreTexts texts{"takeover profiles not read",
                                            "takeover profiles not understood"};
};

}  // namespace
}  // namespace ravo::takeover

// Earlier versions stored only a list of profiles, without an object around it.
template <>
struct ravo::core::Codec<ravo::takeover::ProfileStore> {
    using ProfileStore = takeover::ProfileStore;

    static Result<ProfileStore> read(const json::value& value) {
        ProfileStore store;
        if (value.is_array()) {
            auto profiles = from_value<std::vector<takeover::TakeoverProfile>>(value);
            if (!profiles) return profiles.error();
            store.profiles = std::move(*profiles);
            return store;
        }
        auto stored = from_value<takeover::StoredProfiles>(value);
        if (!stored) return stored.error();
        static_cast<takeover::StoredProfiles&>(store) = std::move(*stored);
        return store;
    }
    static json::value write(const ProfileStore& store) {
        return to_value<takeover::StoredProfiles>(store);
    }
};

namespace ravo::takeover {
namespace {

auto has_id(std::string_view id) {
    return
        [id](const TakeoverProfile& profile) { return core::equal_ignoring_case(profile.id, id); };
}

const TakeoverProfile* find_in(const std::vector<TakeoverProfile>& profiles, std::string_view id) {
    const auto found = std::ranges::find_if(profiles, has_id(id));
    return found == profiles.end() ? nullptr : &*found;
}

ProfileStore load_store(const fs::path& config_dir) {
    return core::load_store<ProfileStore>(config_dir / ProfileStore::file_name,
                                          ProfileStore::texts);
}

template <class Change>
core::Result<void> edit_store(const fs::path& config_dir, Change change) {
    return core::SharedStore<ProfileStore>(config_dir)
        .edit([&](ProfileStore& store) -> core::Result<void> { return change(store); });
}

TakeoverProfile profile_of(const AgentAdapter& agent) {
    TakeoverProfile profile;
    profile.id = agent.id;
    profile.name = agent.name;
    profile.vendor = agent.vendor;
    profile.description = agent.profile;
    profile.protocol = agent.protocol;
    profile.env_vars.insert(agent.env_vars.begin(), agent.env_vars.end());
    profile.clear_vars.assign(agent.clear_vars.begin(), agent.clear_vars.end());
    profile.settings_dirs.assign(agent.settings_dirs.begin(), agent.settings_dirs.end());
    profile.skill_dirs.assign(agent.skill_dirs.begin(), agent.skill_dirs.end());
    if (!agent.binaries.empty()) profile.launch_command = agent.binaries.front();
    profile.builtin = true;
    return profile;
}

// Returns a built-in profile with the user's changes. Fields that the user left empty keep their
// built-in values.
TakeoverProfile changed(TakeoverProfile profile, const TakeoverProfile& changes) {
    const auto take_text = [](std::string& to, const std::string& from) {
        if (!core::trim(from).empty()) to = from;
    };
    const auto take_list = [](auto& to, const auto& from) {
        if (!from.empty()) to = from;
    };
    take_text(profile.name, changes.name);
    take_text(profile.vendor, changes.vendor);
    take_text(profile.description, changes.description);
    take_text(profile.protocol, changes.protocol);
    take_list(profile.env_vars, changes.env_vars);
    take_list(profile.clear_vars, changes.clear_vars);
    take_list(profile.settings_dirs, changes.settings_dirs);
    take_list(profile.skill_dirs, changes.skill_dirs);
    if (changes.settings_path) profile.settings_path = changes.settings_path;
    if (changes.launch_command) profile.launch_command = changes.launch_command;
    return profile;
}

// Returns the settings folder that the user chose. The text is empty when there is none.
std::string_view chosen_settings(const TakeoverProfile& profile) {
    return profile.settings_path ? core::trim(*profile.settings_path) : std::string_view();
}

}  // namespace

std::vector<TakeoverProfile> builtin_profiles() {
    std::vector<TakeoverProfile> profiles;
    for (const auto& agent : agent_adapters())
        if (!agent.profile.empty()) profiles.push_back(profile_of(agent));
    return profiles;
}

std::vector<TakeoverProfile> all_profiles(const fs::path& config_dir) {
    const ProfileStore store = load_store(config_dir);
    const auto builtins = builtin_profiles();
    std::vector<TakeoverProfile> profiles;
    for (const auto& profile : builtins) {
        if (core::lists_ignoring_case(store.deleted_builtin_ids, profile.id)) continue;
        const auto* changes = find_in(store.profiles, profile.id);
        profiles.push_back(changes ? changed(profile, *changes) : profile);
    }
    for (const auto& profile : store.profiles) {
        if (find_in(builtins, profile.id)) continue;
        profiles.push_back(profile);
        profiles.back().builtin = false;
    }
    return profiles;
}

std::optional<TakeoverProfile> find_profile(const fs::path& config_dir, std::string_view id) {
    const auto profiles = all_profiles(config_dir);
    const auto* profile = find_in(profiles, id);
    return profile ? std::optional(*profile) : std::nullopt;
}

core::Result<void> upsert_profile(const fs::path& config_dir, const TakeoverProfile& profile) {
    if (auto names = check_names(profile); !names) return names;
    return edit_store(config_dir, [&](ProfileStore& store) -> core::Result<void> {
        std::erase_if(store.deleted_builtin_ids, [&](const auto& deleted) {
            return core::equal_ignoring_case(deleted, profile.id);
        });
        std::erase_if(store.profiles, has_id(profile.id));
        store.profiles.push_back(profile);
        return {};
    });
}

core::Result<void> delete_profile(const fs::path& config_dir, std::string_view id) {
    return edit_store(config_dir, [&](ProfileStore& store) -> core::Result<void> {
        std::erase_if(store.profiles, has_id(id));
        if (find_in(builtin_profiles(), id) &&
            !core::lists_ignoring_case(store.deleted_builtin_ids, id))
            store.deleted_builtin_ids.emplace_back(id);
        return {};
    });
}

core::Result<void> restore_builtin_profile(const fs::path& config_dir, std::string_view id) {
    if (find_profile(config_dir, id)) return {};
    return edit_store(config_dir, [&](ProfileStore& store) -> core::Result<void> {
        std::erase_if(store.deleted_builtin_ids,
                      [&](const auto& deleted) { return core::equal_ignoring_case(deleted, id); });
        return {};
    });
}

void choose_settings(TakeoverProfile& profile, std::string_view folder) {
    const std::string chosen(core::trim(folder));
    if (!chosen.empty()) {
        profile.settings_path = chosen;
        profile.settings_dirs = {chosen};
        return;
    }
    const auto before = std::exchange(profile.settings_path, std::nullopt);
    if (!before || profile.settings_dirs != std::vector{*before}) return;
    // The user's choice had replaced the agent's own folders, so they come from the table of
    // agents.
    profile.settings_dirs.clear();
    if (const auto* agent = by_id(profile.id))
        profile.settings_dirs.assign(agent->settings_dirs.begin(), agent->settings_dirs.end());
}

core::Result<TakeoverProfile> set_settings_path(const fs::path& config_dir, std::string_view id,
                                                const std::optional<std::string>& path) {
    auto profile = find_profile(config_dir, id);
    if (!profile) return core::Error{fmt::format("未找到模板：{}", id)};
    choose_settings(*profile, path.value_or(""));
    if (auto stored = upsert_profile(config_dir, *profile); !stored) return stored.error();
    auto changed = find_profile(config_dir, id);
    if (!changed) return core::Error{fmt::format("保存后未找到模板：{}", id)};
    return std::move(*changed);
}

core::Result<void> check_names(const TakeoverProfile& profile) {
    const bool plain = !profile.id.empty() && profile.id != "." && profile.id != ".." &&
                       profile.id.find_first_of(std::string_view("/\n\0", 3)) == profile.id.npos;
    if (!plain) return core::Error{fmt::format("客户端 ID 不合法：{}", profile.id)};
    for (const auto& [name, value] : profile.env_vars)
        if (auto checked = check_variable_name(name); !checked) return checked;
    for (const auto& name : profile.clear_vars)
        if (auto checked = check_variable_name(name); !checked) return checked;
    return {};
}

std::vector<std::string> cleared_vars(const TakeoverProfile& profile) {
    std::set<std::string> names(profile.clear_vars.begin(), profile.clear_vars.end());
    if (const auto* agent = by_id(profile.id))
        names.insert(agent->clear_vars.begin(), agent->clear_vars.end());
    for (const auto& [name, value] : profile.env_vars) names.erase(name);
    return {names.begin(), names.end()};
}

std::optional<fs::path> resolved_settings_path(const TakeoverProfile& profile, const User& user) {
    if (const auto chosen = chosen_settings(profile); !chosen.empty())
        return expand_home(chosen, user.home);
    for (const auto& candidate : profile.settings_dirs) {
        std::error_code error;
        auto path = expand_home(candidate, user.home);
        if (path && fs::is_directory(*path, error)) return path;
    }
    return std::nullopt;
}

std::optional<std::string> display_settings_path(const TakeoverProfile& profile, const User& user) {
    if (const auto chosen = chosen_settings(profile); !chosen.empty()) return std::string(chosen);
    const auto path = resolved_settings_path(profile, user);
    return path ? std::optional(path->string()) : std::nullopt;
}

std::optional<fs::path> resolve_cli_path(const TakeoverProfile& profile, const User& user) {
    if (!profile.launch_command) return std::nullopt;
    const std::string_view command = core::trim(*profile.launch_command);
    if (command.empty()) return std::nullopt;
    if (auto path = platform::find_command_on_path(command, user.environment)) return path;
    for (auto& path : platform::default_cli_search_paths(command, user.home)) {
        std::error_code error;
        if (fs::is_regular_file(path, error)) return std::move(path);
    }
    return std::nullopt;
}

}  // namespace ravo::takeover
