#include "app/gateway_status.hpp"

#include "core/text.hpp"
#include "gateway/find_gateway.hpp"
#include "gateway/gateway.hpp"
#include "gateway/request/upstreams.hpp"
#include "takeover/values.hpp"

namespace ravo::app {
namespace {

// A gateway in another process only tells which clients it had, so the latest client is shown.
void describe_last_request(RuntimeStatus& status, const std::optional<gateway::ProxyHit>& hit) {
    if (hit) {
        status.last_proxy_provider = hit->provider;
        status.last_proxy_path = hit->path;
        status.last_proxy_client = hit->client;
        status.last_proxy_mode = hit->mode;
        status.last_proxy_failover = hit->failover;
        status.last_proxy_at = hit->at;
        status.last_proxy_workspace_rules = hit->workspace_rules;
    } else if (!status.traffic.recent_clients.empty()) {
        const auto& latest = status.traffic.recent_clients.front();
        status.last_proxy_provider = latest.provider_name;
        status.last_proxy_path = latest.last_path;
        status.last_proxy_client = latest.label;
        status.last_proxy_at = latest.last_at;
    }
}

}  // namespace

net::Task<policy::TrafficStatsView> live_traffic(AppRuntime& runtime,
                                                 std::optional<settings::AppConfig> answering) {
    gateway::GatewayState& own = runtime.gateway().state;
    const bool elsewhere =
        answering && !(own.is_listening() && own.config()->port == answering->port);
    if (elsewhere) {
        const auto counted = co_await gateway::ask_for_traffic(
            answering->listen_url(), takeover::client_api_key_for_config(*answering));
        if (counted) co_return *counted;
    }
    co_return own.traffic_stats();
}

net::Task<RuntimeStatus> get_status(AppRuntime& runtime) {
    const settings::AppConfig config = co_await runtime.config_with_listen_port();
    RuntimeStatus status;
    status.running = co_await runtime.is_reachable_at(config);
    status.listen_url = status.anthropic_base_url = config.listen_url();
    status.openai_base_url = status.listen_url + "/v1";
    status.preferred_port = runtime.config_store->config()->port;
    status.listen_port = config.port;
    status.gateway_client_api_key = config.gateway_client_api_key;
    status.gateway_client_api_key_masked = core::mask_secret(config.gateway_client_api_key);
    status.allow_lan_access = config.allow_lan_access;
    status.anthropic_access_mode = config.anthropic_access_mode;
    if (const auto* provider = gateway::primary_provider(config)) {
        status.public_model_id = settings::public_model_id(*provider);
        status.active_model = provider->model_name;
        status.active_provider = provider->name;
        status.active_provider_id = provider->id;
    }
    const settings::AppPaths& paths = runtime.config_store->paths();
    status.config_dir = paths.config_dir;
    status.log_file = paths.log_file;

    std::optional<settings::AppConfig> answering;
    if (status.running) answering = config;
    status.traffic = co_await live_traffic(runtime, std::move(answering));
    describe_last_request(status, runtime.gateway().state.last_hit.copy());
    co_return status;
}

}  // namespace ravo::app
