// How the gateway is doing, for the first page that users see. The page asks for it again and
// again.
#pragma once

#include <optional>
#include <string>

#include "app/runtime.hpp"
#include "gateway/policy/traffic_stats.hpp"

namespace ravo::app {

struct RuntimeStatus {
    bool running = false;
    std::string listen_url;
    std::uint16_t preferred_port = 0;  // the one in the settings
    std::uint16_t listen_port = 0;     // the one that answers
    std::string openai_base_url;
    std::string anthropic_base_url;
    std::string gateway_client_api_key;
    std::string gateway_client_api_key_masked;
    std::optional<std::string> public_model_id;
    bool allow_lan_access = false;
    std::optional<std::string> active_model;
    std::optional<std::string> active_provider;
    std::optional<std::string> active_provider_id;
    std::optional<std::string> last_proxy_provider;  // the following are about the latest request
    std::optional<std::string> last_proxy_path;
    std::optional<std::string> last_proxy_client;
    std::optional<std::string> last_proxy_mode;
    bool last_proxy_failover = false;
    std::optional<core::UtcTime> last_proxy_at;
    std::optional<bool> last_proxy_workspace_rules;
    std::string config_dir;
    std::string log_file;
    policy::TrafficStatsView traffic;
    settings::AnthropicAccessMode anthropic_access_mode{};

    static constexpr std::string_view record_name = "RuntimeStatus";
    static constexpr auto fields = core::Fields{
        core::required("running", &RuntimeStatus::running),
        core::required("listen_url", &RuntimeStatus::listen_url),
        core::required("preferred_port", &RuntimeStatus::preferred_port),
        core::required("listen_port", &RuntimeStatus::listen_port),
        core::required("openai_base_url", &RuntimeStatus::openai_base_url),
        core::required("anthropic_base_url", &RuntimeStatus::anthropic_base_url),
        core::required("gateway_client_api_key", &RuntimeStatus::gateway_client_api_key),
        core::required("gateway_client_api_key_masked",
                       &RuntimeStatus::gateway_client_api_key_masked),
        core::required("public_model_id", &RuntimeStatus::public_model_id),
        core::required("allow_lan_access", &RuntimeStatus::allow_lan_access),
        core::required("active_model", &RuntimeStatus::active_model),
        core::required("active_provider", &RuntimeStatus::active_provider),
        core::required("active_provider_id", &RuntimeStatus::active_provider_id),
        core::required("last_proxy_provider", &RuntimeStatus::last_proxy_provider),
        core::required("last_proxy_path", &RuntimeStatus::last_proxy_path),
        core::required("last_proxy_client", &RuntimeStatus::last_proxy_client),
        core::required("last_proxy_mode", &RuntimeStatus::last_proxy_mode),
        core::required("last_proxy_failover", &RuntimeStatus::last_proxy_failover),
        core::required("last_proxy_at", &RuntimeStatus::last_proxy_at),
        core::required("last_proxy_workspace_rules", &RuntimeStatus::last_proxy_workspace_rules),
        core::required("config_dir", &RuntimeStatus::config_dir),
        core::required("log_file", &RuntimeStatus::log_file),
        core::required("traffic", &RuntimeStatus::traffic),
        core::required("anthropic_access_mode", &RuntimeStatus::anthropic_access_mode),
    };
};

// Returns what the running gateway knows about its requests. The gateway may belong to another
// program, and `answering` contains its address. When no gateway runs, returns what the gateway of
// this program knew last.
net::Task<policy::TrafficStatsView> live_traffic(AppRuntime& runtime,
                                                 std::optional<settings::AppConfig> answering);

// Returns within seconds, even if another program has the gateway's port.
net::Task<RuntimeStatus> get_status(AppRuntime& runtime);

}  // namespace ravo::app
