// All settings that are stored, and what follows from the settings for listening.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "settings/overlay.hpp"
#include "settings/provider.hpp"
#include "settings/workspace_rules.hpp"

namespace ravo::settings {

// The key for clients in a new configuration. It is publicly known, so it only allows requests from
// this machine.
std::string default_gateway_client_api_key();
std::vector<std::uint16_t> default_port_fallback_ports();

struct AppConfig {
    std::string host = "127.0.0.1";
    std::uint16_t port = 8787;
    bool failover_enabled = true;
    std::optional<std::string> active_provider_id;
    std::vector<ProviderConfig> providers;
    bool autostart = false;          // starts the desktop program at login
    bool autostart_gateway = false;  // also starts the gateway then
    QuitBehavior quit_behavior = QuitBehavior::StopAll;
    bool close_to_tray = true;
    bool port_fallback_enabled = true;
    std::vector<std::uint16_t> port_fallback_ports = default_port_fallback_ports();
    bool gateway_watchdog_enabled = true;
    bool allow_lan_access = false;
    std::string gateway_client_api_key = default_gateway_client_api_key();
    // Older versions used these three instead of active_takeover_ids. set_taken_over updates them.
    bool codex_takeover_enabled = false;
    bool claude_takeover_enabled = false;
    bool auto_takeover_enabled = false;
    std::vector<std::string> active_takeover_ids;  // the agents that are taken over
    bool experimental_zen_dismissed = false;       // true: the user removed the free provider
    AnthropicAccessMode anthropic_access_mode = AnthropicAccessMode::Auto;
    OverlayConfig overlay;
    WorkspaceRules workspace_rules;
    // How long a request may ask upstreams again, with the time that they take.
    std::optional<std::uint64_t> upstream_retry_budget_ms;
    std::optional<std::uint64_t> upstream_retry_single_ms;  // the longest pause between two tries
    std::uint32_t log_retention_days = 7;                   // 0 keeps all logs
    bool webui_enabled = false;
    std::uint16_t webui_port = 8788;
    bool free_models_fetch_and_test = true;
    bool custom_models_fetch_and_test = false;
    bool experimental_free_disclaimer_accepted = false;
    bool experimental_free_idle_probe_enabled = false;
    std::uint64_t experimental_free_idle_probe_interval_secs = 1800;
    bool experimental_free_auto_rotate = false;

    // bind_host() returns the address to listen on, client_host() the address for clients on this
    // machine.
    std::string bind_host() const;
    std::string client_host() const;
    // Returns the address with the port in these settings, such as "http://127.0.0.1:8787".
    std::string listen_url() const;
    // Returns whether an address belongs to this gateway. With such an address for a provider, the
    // gateway would ask itself for ever.
    bool leads_back(std::string_view address) const;
    // Returns the ports to try, the preferred one first. There is always at least one.
    std::vector<std::uint16_t> port_candidates() const;
    // Returns whether other machines in the network can reach the gateway.
    bool binds_non_loopback() const;

    // Returns the agents that are taken over. They are in `active_takeover_ids`, or in the three
    // switches that older versions used. Upper and lower case of their names count as the same.
    std::vector<std::string> agents_taken_over() const;
    bool is_taken_over(std::string_view agent) const;
    void set_taken_over(std::string_view agent, bool taken_over);

    static constexpr std::string_view record_name = "AppConfig";
    static constexpr auto fields = core::Fields{
        core::required("host", &AppConfig::host),
        core::required("port", &AppConfig::port),
        core::required("failover_enabled", &AppConfig::failover_enabled),
        core::defaulted("active_provider_id", &AppConfig::active_provider_id),
        core::required("providers", &AppConfig::providers),
        core::required("autostart", &AppConfig::autostart),
        core::defaulted("autostart_gateway", &AppConfig::autostart_gateway),
        core::defaulted("quit_behavior", &AppConfig::quit_behavior),
        core::defaulted("close_to_tray", &AppConfig::close_to_tray),
        core::defaulted("port_fallback_enabled", &AppConfig::port_fallback_enabled),
        core::defaulted("port_fallback_ports", &AppConfig::port_fallback_ports),
        core::defaulted("gateway_watchdog_enabled", &AppConfig::gateway_watchdog_enabled),
        core::defaulted("allow_lan_access", &AppConfig::allow_lan_access),
        core::defaulted("gateway_client_api_key", &AppConfig::gateway_client_api_key),
        core::defaulted("codex_takeover_enabled", &AppConfig::codex_takeover_enabled),
        core::defaulted("claude_takeover_enabled", &AppConfig::claude_takeover_enabled),
        core::defaulted("auto_takeover_enabled", &AppConfig::auto_takeover_enabled),
        core::defaulted("active_takeover_ids", &AppConfig::active_takeover_ids),
        core::defaulted("experimental_zen_dismissed", &AppConfig::experimental_zen_dismissed),
        core::defaulted("anthropic_access_mode", &AppConfig::anthropic_access_mode),
        core::defaulted("overlay", &AppConfig::overlay),
        core::defaulted("workspace_rules", &AppConfig::workspace_rules),
        core::defaulted("upstream_retry_budget_ms", &AppConfig::upstream_retry_budget_ms)
            .left_out_when_unset(),
        core::defaulted("upstream_retry_single_ms", &AppConfig::upstream_retry_single_ms)
            .left_out_when_unset(),
        core::defaulted("log_retention_days", &AppConfig::log_retention_days),
        core::defaulted("webui_enabled", &AppConfig::webui_enabled),
        core::defaulted("webui_port", &AppConfig::webui_port),
        core::defaulted("free_models_fetch_and_test", &AppConfig::free_models_fetch_and_test),
        core::defaulted("custom_models_fetch_and_test", &AppConfig::custom_models_fetch_and_test),
        core::defaulted("experimental_free_disclaimer_accepted",
                        &AppConfig::experimental_free_disclaimer_accepted),
        core::defaulted("experimental_free_idle_probe_enabled",
                        &AppConfig::experimental_free_idle_probe_enabled),
        core::defaulted("experimental_free_idle_probe_interval_secs",
                        &AppConfig::experimental_free_idle_probe_interval_secs),
        core::defaulted("experimental_free_auto_rotate", &AppConfig::experimental_free_auto_rotate),
    };
};

// Returns true for "127.0.0.1", "localhost", "::1" and an empty text. White space around the text
// and upper or lower case make no difference.
bool is_loopback_bind_host(std::string_view host);

}  // namespace ravo::settings
