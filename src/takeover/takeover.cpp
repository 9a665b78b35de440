#include "takeover/takeover.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/handed_out.hpp"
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

}  // namespace

Result<core::FileLock> lock_agent_files(const fs::path& config_dir) {
    if (auto made = core::make_directories(config_dir); !made) return made.error();
    return core::FileLock::acquire(config_dir / "takeover.lock");
}

Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    const AgentConfig& own = config_of(id, profile->launch_command);
    // The variables lead other programs to the gateway, too: they wait until the agent can follow.
    if (auto possible = own.check(situation); !possible) return possible.error();
    const auto variables = resolve_env(situation.config, profile->env_vars);
    HandedOutValues given(situation.config_dir);
    std::vector<std::string> outdated;  // by a change of the profile
    if (const auto* before = given.to(id))
        for (const auto& [name, value] : before->variables)
            if (!variables.contains(name)) outdated.push_back(name);
    (void)take_back_variables(situation, {profile->id}, outdated);
    const auto cleared = cleared_vars(*profile);
    if (variables.empty())
        (void)unset_user_env(situation.user, cleared);
    else if (auto set =
                 set_user_env(situation.user, variables, cleared, written_by_takeovers(situation));
             !set)
        return set.error();
    if (auto written = own.apply(situation); !written) return written.error();
    given.remember(profile->id, situation.config, variables);
    // The agent works without it.
    (void)inject_ravo_skill(inject_targets_for_profile(*profile, situation.user), situation.clock);
    return profile;
}

Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    if (auto released = release_agent(situation, id); !released) return released.error();
    const bool last = std::ranges::all_of(
        situation.config.agents_taken_over(),
        [&](const auto& other) { return core::equal_ignoring_case(other, id); });
    if (last) remove_all_skills(situation);
    return profile;
}

Result<void> release_agent(Situation& situation, std::string_view id) {
    const auto profile = find_profile(situation.config_dir, id);
    HandedOutValues given(situation.config_dir);
    std::map<std::string, std::string> variables;
    std::vector<std::string> names;
    if (profile) {
        variables = resolve_env(situation.config, profile->env_vars);
        names = cleared_vars(*profile);
    }
    if (const auto* got = given.to(id))
        variables.insert(got->variables.begin(), got->variables.end());
    for (const auto& [name, value] : variables) names.push_back(name);
    const auto unset = take_back_variables(situation, {std::string(id)}, names, variables);
    const auto cleared =
        config_of(id, profile ? profile->launch_command : std::nullopt).clear(situation);
    if (!cleared) return cleared;
    if (unset) given.forget(id);
    return unset;
}

Result<void> take_back_variables(Situation& situation, const std::vector<std::string>& agents,
                                 const std::vector<std::string>& names,
                                 const std::map<std::string, std::string>& values) {
    if (names.empty()) return {};
    const HandedOutValues given(situation.config_dir);
    const auto needed = given.to_others(agents);
    const PickLine written = written_by_takeovers(situation);
    std::map<std::string, std::string> replaced;  // values of others in whose place ours were
    const auto unneeded = [&](const std::string& name, const std::string& value) {
        const auto other = needed.find(name), known = values.find(name);
        if (other != needed.end() && value == other->second) return false;
        const bool ours = (known != values.end() && value == known->second) || written(name, value);
        if (ours && other != needed.end()) replaced.insert(*other);
        return ours;
    };
    const auto unset = unset_user_env(situation.user, names, unneeded, written);
    return unset && !replaced.empty() ? set_user_env(situation.user, replaced) : unset;
}

void remove_all_skills(const Situation& situation) {
    for (const auto& profile : all_profiles(situation.config_dir))
        (void)remove_ravo_skill(inject_targets_for_profile(profile, situation.user));
}

Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id) {
    const auto profile = profile_to_use(situation, id);
    return profile ? config_of(id, profile->launch_command).drift(situation) : profile.error();
}

PickLine written_by_takeovers(const Situation& situation) {
    return [config = situation.config, given = HandedOutValues(situation.config_dir)](
               const std::string& name, const std::string& value) {
        return given.include(name, value) || should_clear_takeover_env(config, value);
    };
}

bool should_clear_takeover_env(const settings::AppConfig& config, std::string_view value) {
    if (value.empty()) return false;
    if (value == client_api_key_for_config(config) ||
        value == settings::default_gateway_client_api_key())
        return true;
    const auto leads_to = [&](std::string_view host, std::uint16_t port) {
        return mentions_address(value, fmt::format("{}:{}", host, port));
    };
    return std::ranges::any_of(config.port_candidates(), [&](std::uint16_t port) {
        return leads_to(config.client_host(), port) || leads_to("127.0.0.1", port) ||
               leads_to("localhost", port);
    });
}

}  // namespace ravo::takeover
