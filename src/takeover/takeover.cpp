#include "takeover/takeover.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/profiles.hpp"
#include "takeover/ravo_skill.hpp"
#include "takeover/shell_files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Result;

Result<TakeoverProfile> profile_to_use(const Situation& situation, std::string_view id) {
    auto profile = find_profile(situation.config_dir, id);
    if (!profile) return core::Error{fmt::format("未找到接管模板：{}", id)};
    return std::move(*profile);
}

const AgentConfig& own_config(const TakeoverProfile& profile) {
    static const AgentConfig none;
    const auto* adapter = by_id(profile.id);
    if (!adapter && profile.launch_command == "codex") adapter = by_id("codex");
    return adapter ? adapter->config : none;
}

}  // namespace

Result<core::FileLock> lock_agent_files(const fs::path& config_dir) {
    if (auto made = core::make_directories(config_dir); !made) return made.error();
    return core::FileLock::acquire(config_dir / "takeover.lock");
}

Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    const AgentConfig& own = own_config(*profile);
    // The variables lead other programs to the gateway, too: they wait until the agent can follow.
    if (auto possible = own.check(situation); !possible) return possible.error();
    const auto variables = resolve_env(situation.config, profile->env_vars);
    if (variables.empty())
        (void)unset_user_env(situation.user, profile->clear_vars);
    else if (auto set = set_user_env(situation.user, variables, profile->clear_vars); !set)
        return set.error();
    if (auto written = own.apply(situation); !written) return written.error();
    // The agent works without it.
    (void)inject_ravo_skill(inject_targets_for_profile(*profile, situation.user), situation.clock);
    return profile;
}

Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    // The takeover removed what stood in clear_vars: what is there now, the user put there.
    std::vector<std::string> names = profile->clear_vars;
    for (const auto& [name, value] : profile->env_vars) names.push_back(name);
    const auto unset = unset_user_env(situation.user, names,
                                      [&](const std::string& name, const std::string& value) {
                                          return profile->env_vars.contains(name) ||
                                                 should_clear_takeover_env(situation.config, value);
                                      });
    if (auto cleared = own_config(*profile).clear(situation); !cleared) return cleared.error();
    const bool last = std::ranges::all_of(
        situation.config.active_takeover_ids,
        [&](const auto& other) { return core::equal_ignoring_case(other, id); });
    if (last) remove_all_skills(situation);
    if (!unset) return unset.error();
    return profile;
}

void remove_all_skills(const Situation& situation) {
    for (const auto& profile : all_profiles(situation.config_dir))
        (void)remove_ravo_skill(inject_targets_for_profile(profile, situation.user));
}

Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id) {
    const auto profile = profile_to_use(situation, id);
    return profile ? own_config(*profile).drift(situation) : profile.error();
}

bool should_clear_takeover_env(const settings::AppConfig& config, std::string_view value) {
    if (value.empty()) return false;
    if (value == client_api_key_for_config(config) ||
        value == settings::default_gateway_client_api_key())
        return true;
    return core::contains_any(core::ascii_lower(value),
                              {core::ascii_lower(config.listen_url()), "127.0.0.1:", "localhost:"});
}

}  // namespace ravo::takeover
