#include "app/takeovers.hpp"

#include <algorithm>

#include "core/text.hpp"
#include "gateway/health.hpp"

namespace ravo::app {
namespace {

using settings::AppConfig, core::Result;
using takeover::ClientsEnvStatus, takeover::Situation, takeover::TakeoverProfileView;
using Ids = std::vector<std::string>;

constexpr std::string_view kClaude = "claude-code";
constexpr std::string_view kCodex = "codex";

bool is_listed(const Ids& ids, std::string_view id) {
    return std::ranges::any_of(
        ids, [&](const auto& listed) { return core::equal_ignoring_case(listed, id); });
}

void sync_legacy_takeover_flags(AppConfig& config) {
    config.claude_takeover_enabled = false;
    config.codex_takeover_enabled = false;
    config.auto_takeover_enabled = false;
    config.claude_takeover_enabled = config.is_taken_over(kClaude);
    config.codex_takeover_enabled = config.is_taken_over(kCodex);
}

// Changes the record on disk and in `situation`, which goes on with it.
template <class Change>
Result<void> record(AppRuntime& runtime, Situation& situation, Change change) {
    const auto saved = runtime.config_store->edit_config(change);
    if (!saved) return saved.error();
    const auto answering_port = situation.config.port;
    situation.config = **saved;
    situation.config.port = answering_port;
    return {};
}

// The ids that a client's name stands for.
Ids ids_of(std::string_view client) {
    if (client == "claude") return {std::string(kClaude)};
    if (client == "codex") return {std::string(kCodex)};
    if (client == "all") return {std::string(kCodex), std::string(kClaude)};
    return {};
}

// Releases the agents that are no client of client_environment.hpp. Answers the first failure;
// what failed stays on the record.
Result<void> release_other_agents(Situation& situation) {
    Result<void> outcome;
    const Ids ids = situation.config.active_takeover_ids;
    for (const auto& id : ids) {
        if (is_listed(ids_of("all"), id)) continue;
        // A profile may have been deleted without a word to us.
        if (takeover::find_profile(situation.config_dir, id)) {
            const auto released = takeover::release_profile(situation, id);
            if (!released && outcome) outcome = released.error();
            if (!released) continue;
        }
        remove_active_takeover_id(situation.config, id);
    }
    return outcome;
}

}  // namespace

Result<TakeoverProfileView> apply_takeover_profile(AppRuntime& runtime, std::string_view id) {
    return runtime.change_agents([&](Situation& situation) -> Result<TakeoverProfileView> {
        if (auto written = takeover::write_launch_scripts(situation); !written)
            return written.error();
        const auto profile = takeover::apply_profile(situation, id);
        if (!profile) return profile.error();
        const auto recorded = record(runtime, situation, [&](AppConfig& config) {
            add_active_takeover_id(config, profile->id);
        });
        if (!recorded) return recorded.error();
        return takeover::profile_view(*profile, situation.config, situation.user);
    });
}

Result<TakeoverProfileView> release_takeover_profile(AppRuntime& runtime, std::string_view id) {
    return runtime.change_agents([&](Situation& situation) -> Result<TakeoverProfileView> {
        const auto profile = takeover::release_profile(situation, id);
        if (!profile) return profile.error();
        const auto recorded = record(
            runtime, situation, [&](AppConfig& config) { remove_active_takeover_id(config, id); });
        if (!recorded) return recorded.error();
        return takeover::profile_view(*profile, situation.config, situation.user);
    });
}

Result<takeover::Drift> probe_takeover_drift(AppRuntime& runtime, std::string_view id) {
    return takeover::probe_profile_drift(runtime.situation(), id);
}

Result<ClientsEnvStatus> install_clients_env(AppRuntime& runtime, std::string_view client) {
    const std::string name = core::ascii_lower(core::trim(client));
    const auto installed = runtime.change_agents([&](Situation& situation) -> Result<void> {
        if (auto written = takeover::write_launch_scripts(situation); !written) return written;
        if (auto set = takeover::install_for(situation, name); !set) return set;
        const auto recorded = record(runtime, situation, [&](AppConfig& config) {
            for (const auto& id : ids_of(name)) add_active_takeover_id(config, id);
        });
        if (!recorded || name != "all") return recorded;
        return takeover::write_launch_scripts(situation);  // and the configuration of Codex
    });
    if (!installed) return installed.error();
    return clients_env_status_live(runtime);
}

Result<ClientsEnvStatus> uninstall_clients_env(AppRuntime& runtime, std::string_view client) {
    const std::string name = core::ascii_lower(core::trim(client));
    const auto removed = runtime.change_agents([&](Situation& situation) -> Result<void> {
        const auto released = name == "all" ? release_other_agents(situation) : Result<void>();
        for (const auto& id : ids_of(name)) remove_active_takeover_id(situation.config, id);
        const Ids left = situation.config.active_takeover_ids;
        const auto recorded = record(runtime, situation, [&](AppConfig& config) {
            config.active_takeover_ids = left;
            sync_legacy_takeover_flags(config);
        });
        if (!recorded) return recorded;
        const auto uninstalled = takeover::uninstall_for(situation, name);
        if (left.empty()) takeover::remove_all_skills(situation);
        return uninstalled ? released : uninstalled;
    });
    if (!removed) return removed.error();
    return clients_env_status_live(runtime);
}

Result<ClientsEnvStatus> repair_clients_env(AppRuntime& runtime) {
    const auto repaired = runtime.change_agents([](Situation& situation) -> Result<void> {
        if (auto written = takeover::write_launch_scripts(situation); !written) return written;
        takeover::repair(situation);
        return {};
    });
    if (!repaired) return repaired.error();
    return clients_env_status_live(runtime);
}

ClientsEnvStatus clients_env_status_live(AppRuntime& runtime) {
    const Situation situation = runtime.situation();
    ClientsEnvStatus status = takeover::status(situation);
    status.gateway_reachable = runtime.loops().run<bool>([&] {
        return gateway::is_reachable(situation.config.client_host(), situation.config.port);
    });
    return status;
}

Result<void> clear_takeover_writes(AppRuntime& runtime) {
    return runtime.change_agents([](Situation& situation) -> Result<void> {
        takeover::clear_active_env_writes(situation);
        return {};
    });
}

void add_active_takeover_id(AppConfig& config, std::string_view id) {
    if (!is_listed(config.active_takeover_ids, id)) config.active_takeover_ids.emplace_back(id);
    sync_legacy_takeover_flags(config);
}

void remove_active_takeover_id(AppConfig& config, std::string_view id) {
    std::erase_if(config.active_takeover_ids,
                  [&](const auto& listed) { return core::equal_ignoring_case(listed, id); });
    sync_legacy_takeover_flags(config);
}

void migrate_legacy_flags_into_ids(AppConfig& config) {
    const AppConfig before = config;
    if (before.claude_takeover_enabled) add_active_takeover_id(config, kClaude);
    if (before.codex_takeover_enabled) add_active_takeover_id(config, kCodex);
    if (before.auto_takeover_enabled) add_active_takeover_id(config, kClaude);
    sync_legacy_takeover_flags(config);
}

}  // namespace ravo::app
