#include "takeover/takeover.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/codex_config.hpp"
#include "takeover/dsh_config.hpp"
#include "takeover/profiles.hpp"
#include "takeover/ravo_skill.hpp"
#include "takeover/shell_files.hpp"
#include "takeover/values.hpp"
#include "takeover/workbuddy_config.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Result;

Result<TakeoverProfile> profile_to_use(const Situation& situation, std::string_view id) {
    auto profile = find_profile(situation.config_dir, id);
    if (!profile) return core::Error{fmt::format("未找到接管模板：{}", id)};
    return std::move(*profile);
}

ConfigKind config_kind(const TakeoverProfile& profile) {
    if (const auto* adapter = by_id(profile.id)) return adapter->config_kind;
    return profile.launch_command == "codex" ? ConfigKind::CodexToml : ConfigKind::UserEnv;
}

std::vector<RavoModelSpec> public_models(const Situation& situation) {
    auto models = enabled_public_models(situation.config.providers, situation.probes);
    for (auto& model : models)
        for (const auto& probe : situation.probes)
            if (core::equal_ignoring_case(probe.name, model.id)) model.chat_only = probe.chat_only;
    return models;
}

template <class T>
Result<void> whether(const Result<T>& done) {
    return done ? Result<void>() : done.error();
}

// The part of a takeover that lies in the agent's own configuration.
Result<void> write_config(const Situation& situation, ConfigKind kind) {
    const auto& [config_dir, config, user, probes, clock] = situation;
    const GatewayEndpoint gateway = gateway_endpoint_and_key(config);
    switch (kind) {
        case ConfigKind::UserEnv:
            break;
        case ConfigKind::CodexToml:
            return whether(apply_codex_config(config, user, clock));
        case ConfigKind::WorkbuddyJson: {
            const auto file = workbuddy::default_models_file(user);
            if (!file) return core::Error{"无法解析 WorkBuddy models.json 路径"};
            return whether(workbuddy::sync_models(*file, public_models(situation),
                                                  gateway.chat_completions, gateway.client_key,
                                                  clock));
        }
        case ConfigKind::DshPatchYaml:
            return whether(dsh::sync_all(dsh::locate_dsh_home(user), public_models(situation),
                                         gateway.openai_base, gateway.client_key, clock));
    }
    return {};
}

Result<void> clear_config(const Situation& situation, ConfigKind kind) {
    const auto& [config_dir, config, user, probes, clock] = situation;
    switch (kind) {
        case ConfigKind::UserEnv:
            break;
        case ConfigKind::CodexToml:
            return clear_ravo_codex_overrides(config, user);
        case ConfigKind::WorkbuddyJson: {
            const auto file = workbuddy::default_models_file(user);
            std::error_code error;
            if (!file || !fs::exists(*file, error)) break;
            return whether(workbuddy::sync_models(*file, {}, "", "", clock));
        }
        case ConfigKind::DshPatchYaml:
            return whether(dsh::clear_all(dsh::locate_dsh_home(user), clock));
    }
    return {};
}

}  // namespace

Result<core::FileLock> lock_agent_files(const fs::path& config_dir) {
    if (auto made = core::make_directories(config_dir); !made) return made.error();
    return core::FileLock::acquire(config_dir / "takeover.lock");
}

Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    const ConfigKind kind = config_kind(*profile);
    // The variables lead other programs to the gateway, too: they wait until Codex can follow.
    if (kind == ConfigKind::CodexToml)
        if (auto plan = plan_codex_takeover(situation.config, situation.user, situation.clock);
            !plan)
            return plan.error();
    const auto variables = resolve_env(situation.config, profile->env_vars);
    if (variables.empty())
        (void)unset_user_env(situation.user, profile->clear_vars);
    else if (auto set = set_user_env(situation.user, variables, profile->clear_vars); !set)
        return set.error();
    if (auto written = write_config(situation, kind); !written) return written.error();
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
    if (auto cleared = clear_config(situation, config_kind(*profile)); !cleared)
        return cleared.error();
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
    if (!profile) return profile.error();
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    const ConfigKind kind = config_kind(*profile);
    if (kind == ConfigKind::WorkbuddyJson) {
        const auto file = workbuddy::default_models_file(situation.user);
        if (!file) return Drift({"无法解析 WorkBuddy 路径"});
        return workbuddy::probe_drift(*file, public_models(situation), gateway.chat_completions,
                                      gateway.client_key);
    }
    if (kind == ConfigKind::DshPatchYaml)
        return dsh::probe_drift(dsh::locate_dsh_home(situation.user), public_models(situation),
                                gateway.openai_base, gateway.client_key);
    return Drift({});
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
