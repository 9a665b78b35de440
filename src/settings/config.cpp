#include "settings/config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "settings/free_routes.hpp"

namespace ravo::settings {

constexpr std::string_view kClaude = "claude-code";
constexpr std::string_view kCodex = "codex";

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

bool AppConfig::leads_back(std::string_view address) const {
    std::string name = host_of(address);
    name.erase(0, name.rfind('@') + 1);
    const auto colon = name.rfind(':');
    if (colon == name.npos || name.substr(colon + 1) != std::to_string(port)) return false;
    name = name.substr(0, colon);
    if (name.starts_with('[') && name.ends_with(']')) name = name.substr(1, name.size() - 2);
    return is_loopback_bind_host(name) || name == "0.0.0.0" || name == host;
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

std::vector<std::string> AppConfig::agents_taken_over() const {
    std::vector<std::string> agents = active_takeover_ids;
    const auto add = [&](bool taken_over, std::string_view agent) {
        if (taken_over && !core::lists_ignoring_case(agents, agent)) agents.emplace_back(agent);
    };
    add(claude_takeover_enabled, kClaude);
    add(codex_takeover_enabled, kCodex);
    add(auto_takeover_enabled, kClaude);
    return agents;
}

bool AppConfig::is_taken_over(std::string_view agent) const {
    return core::lists_ignoring_case(agents_taken_over(), agent);
}

void AppConfig::set_taken_over(std::string_view agent, bool taken_over) {
    std::vector<std::string> agents = agents_taken_over();
    if (!taken_over)
        std::erase_if(agents, [&](const auto& id) { return core::equal_ignoring_case(id, agent); });
    else if (!core::lists_ignoring_case(agents, agent))
        agents.emplace_back(agent);
    claude_takeover_enabled = core::lists_ignoring_case(agents, kClaude);
    codex_takeover_enabled = core::lists_ignoring_case(agents, kCodex);
    auto_takeover_enabled = false;
    active_takeover_ids = std::move(agents);
}

bool is_loopback_bind_host(std::string_view host) {
    const std::string name = core::ascii_lower(core::trim(host));
    return name.empty() || name == "127.0.0.1" || name == "localhost" || name == "::1";
}

}  // namespace ravo::settings
