#include "app/takeovers.hpp"

#include "core/text.hpp"
#include "gateway/health.hpp"

namespace ravo::app {
namespace {

using settings::AppConfig, core::Result;
using takeover::ClientsEnvStatus, takeover::Situation, takeover::TakeoverProfileView;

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

}  // namespace

Result<TakeoverProfileView> apply_takeover_profile(AppRuntime& runtime, std::string_view id) {
    return runtime.change_agents([&](Situation& situation) -> Result<TakeoverProfileView> {
        if (auto written = takeover::write_launch_scripts(situation); !written)
            return written.error();
        const auto profile = takeover::apply_profile(situation, id);
        if (!profile) return profile.error();
        const auto recorded = record(runtime, situation, [&](AppConfig& config) {
            config.set_taken_over(profile->id, true);
        });
        if (!recorded) return recorded.error();
        return takeover::profile_view(*profile, situation.config, situation.user);
    });
}

Result<TakeoverProfileView> release_takeover_profile(AppRuntime& runtime, std::string_view id) {
    return runtime.change_agents([&](Situation& situation) -> Result<TakeoverProfileView> {
        const auto profile = takeover::release_profile(situation, id);
        if (!profile) return profile.error();
        const auto recorded = record(runtime, situation,
                                     [&](AppConfig& config) { config.set_taken_over(id, false); });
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
            for (const auto& id : takeover::agents_of_client(name)) config.set_taken_over(id, true);
        });
        return recorded;
    });
    if (!installed) return installed.error();
    return clients_env_status_live(runtime);
}

Result<ClientsEnvStatus> uninstall_clients_env(AppRuntime& runtime, std::string_view client) {
    const auto removed = runtime.change_agents([&](Situation& situation) -> Result<void> {
        const auto uninstalled = takeover::uninstall_for(situation, client);
        const auto left = situation.config.agents_taken_over();
        if (left.empty()) takeover::remove_all_skills(situation);
        const auto recorded = record(runtime, situation, [&](AppConfig& config) {
            for (const auto& id : config.agents_taken_over())
                if (!core::lists_ignoring_case(left, id)) config.set_taken_over(id, false);
        });
        return uninstalled ? recorded : uninstalled;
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

}  // namespace ravo::app
