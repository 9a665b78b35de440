#include "app/takeovers.hpp"

#include "app/gateway_control.hpp"
#include "core/text.hpp"

namespace ravo::app {
namespace {

using settings::AppConfig, core::Result;
using takeover::ClientsEnvStatus, takeover::Situation, takeover::TakeoverProfileView;

std::string client_name(const std::optional<std::string>& client, std::string_view when_absent) {
    const std::string name = core::ascii_lower(core::trim(client.value_or("")));
    return name.empty() ? std::string(when_absent) : name;
}

}  // namespace

net::Task<Result<TakeoverProfileView>> apply_takeover_profile(AppRuntime& runtime, std::string id,
                                                              std::optional<bool> auto_start) {
    const auto up = co_await ensure_gateway_for_takeover(runtime, auto_start.value_or(true));
    if (!up) co_return up.error();
    auto apply = [id](AgentChange& agents) -> Result<TakeoverProfileView> {
        if (auto written = takeover::write_launch_scripts(agents); !written) return written.error();
        const auto profile = takeover::apply_profile(agents, id);
        if (!profile) return profile.error();
        const auto recorded = agents.edit_config(
            [&](AppConfig& config) { config.set_taken_over(profile->id, true); });
        if (!recorded) {
            (void)takeover::release_profile(agents, id);
            return recorded.error();
        }
        return takeover::profile_view(*profile, agents.config, agents.user);
    };
    co_return co_await runtime.change_agents(std::move(apply));
}

net::Task<Result<TakeoverProfileView>> release_takeover_profile(AppRuntime& runtime,
                                                                std::string id) {
    return runtime.change_agents([id](AgentChange& agents) -> Result<TakeoverProfileView> {
        const auto profile = takeover::release_profile(agents, id);
        if (!profile) return profile.error();
        const auto recorded =
            agents.edit_config([&](AppConfig& config) { config.set_taken_over(id, false); });
        if (!recorded) return recorded.error();
        return takeover::profile_view(*profile, agents.config, agents.user);
    });
}

net::Task<Result<takeover::Drift>> probe_takeover_drift(AppRuntime& runtime, std::string id) {
    return runtime.look_at_agents(
        [id](const Situation& agents) { return takeover::probe_profile_drift(agents, id); });
}

net::Task<Result<ClientsEnvStatus>> install_clients_env(AppRuntime& runtime,
                                                        std::optional<std::string> client,
                                                        std::optional<bool> auto_start) {
    const auto up = co_await ensure_gateway_for_takeover(runtime, auto_start.value_or(false));
    if (!up) co_return up.error();
    auto install = [name = client_name(client, "claude")](AgentChange& agents) -> Result<void> {
        if (auto written = takeover::write_launch_scripts(agents); !written) return written;
        if (auto set = takeover::install_for(agents, name); !set) return set;
        auto recorded = agents.edit_config([&](AppConfig& config) {
            for (const auto& id : takeover::agents_of_client(name)) config.set_taken_over(id, true);
        });
        if (!recorded) (void)takeover::uninstall_for(agents, name);
        return recorded;
    };
    const auto installed = co_await runtime.change_agents(std::move(install));
    if (!installed) co_return installed.error();
    co_return co_await clients_env_status_live(runtime);
}

net::Task<Result<ClientsEnvStatus>> uninstall_clients_env(AppRuntime& runtime,
                                                          std::optional<std::string> client) {
    auto remove = [name = client_name(client, "all")](AgentChange& agents) -> Result<void> {
        const auto uninstalled = takeover::uninstall_for(agents, name);
        const auto left = agents.config.agents_taken_over();
        if (left.empty()) takeover::remove_all_skills(agents);
        const auto recorded = agents.edit_config([&](AppConfig& config) {
            for (const auto& id : config.agents_taken_over())
                if (!core::lists_ignoring_case(left, id)) config.set_taken_over(id, false);
        });
        return uninstalled ? recorded : uninstalled;
    };
    const auto removed = co_await runtime.change_agents(std::move(remove));
    if (!removed) co_return removed.error();
    co_return co_await clients_env_status_live(runtime);
}

net::Task<Result<ClientsEnvStatus>> repair_clients_env(AppRuntime& runtime) {
    const auto repaired = co_await runtime.change_agents([](AgentChange& agents) -> Result<void> {
        if (auto written = takeover::write_launch_scripts(agents); !written) return written;
        takeover::repair(agents);
        return {};
    });
    if (!repaired) co_return repaired.error();
    co_return co_await clients_env_status_live(runtime);
}

net::Task<ClientsEnvStatus> clients_env_status_live(AppRuntime& runtime) {
    const Situation situation = co_await runtime.situation();
    auto look = [situation] { return takeover::status(situation); };
    ClientsEnvStatus status = co_await net::run_blocking(std::move(look));
    status.gateway_reachable = co_await runtime.is_reachable_at(situation.config);
    co_return status;
}

net::Task<Result<ClientsEnvStatus>> set_auto_takeover(AppRuntime& runtime, bool enabled) {
    if (!enabled) {
        const auto claude = co_await uninstall_clients_env(runtime, "claude");
        const auto codex = co_await uninstall_clients_env(runtime, "codex");
        co_return claude ? codex : claude;
    }
    const bool with_codex = runtime.config_store->config()->is_taken_over("codex");
    auto installed = co_await install_clients_env(runtime, "claude", true);
    if (installed && with_codex) installed = co_await install_clients_env(runtime, "codex", true);
    if (!installed) co_return installed;
    auto remember = [store = runtime.config_store] {
        return store->edit_config([](AppConfig& config) { config.auto_takeover_enabled = true; });
    };
    const auto remembered = co_await net::run_blocking(std::move(remember));
    if (!remembered) co_return remembered.error();
    co_return installed;
}

net::Task<Result<void>> clear_takeover_writes(AppRuntime& runtime) {
    return runtime.change_agents([](AgentChange& agents) -> Result<void> {
        takeover::clear_active_env_writes(agents);
        return {};
    });
}

}  // namespace ravo::app
