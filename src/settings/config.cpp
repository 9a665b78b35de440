#include "settings/config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"

namespace ravo::settings {

std::string default_gateway_client_api_key() {
    return "mint-harbor-tk";
}

std::vector<std::uint16_t> default_port_fallback_ports() {
    return {9878, 18887, 28887};
}

std::string AppConfig::bind_host() const {
    if (allow_lan_access) return "0.0.0.0";
    return host.empty() ? "127.0.0.1" : host;
}

std::string AppConfig::client_host() const {
    const std::string bound = bind_host();
    return bound == "0.0.0.0" ? "127.0.0.1" : bound;
}

std::string AppConfig::listen_url() const {
    return fmt::format("http://{}:{}", client_host(), port);
}

std::vector<std::uint16_t> AppConfig::port_candidates() const {
    std::vector<std::uint16_t> ports{port};
    if (!port_fallback_enabled) return ports;
    for (const auto fallback : port_fallback_ports)
        if (std::find(ports.begin(), ports.end(), fallback) == ports.end())
            ports.push_back(fallback);
    return ports;
}

bool AppConfig::binds_non_loopback() const {
    return !is_loopback_bind_host(bind_host());
}

bool AppConfig::is_taken_over(std::string_view agent) const {
    const auto is_it = [&](std::string_view id) { return core::equal_ignoring_case(id, agent); };
    return (claude_takeover_enabled && is_it("claude-code")) ||
           (codex_takeover_enabled && is_it("codex")) ||
           std::any_of(active_takeover_ids.begin(), active_takeover_ids.end(), is_it);
}

bool is_loopback_bind_host(std::string_view host) {
    const std::string name = core::ascii_lower(core::trim(host));
    return name.empty() || name == "127.0.0.1" || name == "localhost" || name == "::1";
}

}  // namespace ravo::settings
