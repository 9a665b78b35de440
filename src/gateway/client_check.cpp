#include "gateway/client_check.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::gateway {
namespace {

bool is_accepted(const std::string& presented, const std::vector<std::string>& accepted_keys) {
    return !presented.empty() &&
           std::find(accepted_keys.begin(), accepted_keys.end(), presented) != accepted_keys.end();
}

std::string without_port(std::string_view host) {
    return std::string(host.starts_with('[') ? host.substr(0, host.find(']') + 1)
                                             : host.substr(0, host.find(':')));
}

// A page names the site it came from; programs name none. "null" is a page too.
bool comes_from_foreign_page(const net::Headers& headers) {
    if (headers.get("sec-fetch-site") == "cross-site") return true;
    if (!headers.has("origin")) return false;
    const std::string_view origin = headers.get("origin");
    const auto scheme_end = origin.find("://");
    if (scheme_end == std::string_view::npos) return true;
    const std::string host = without_port(origin.substr(scheme_end + 3));
    return host.empty() || !(host == "[::1]" || settings::is_loopback_bind_host(host));
}

// To its own site a page may not say that it is one. But then it has called us by that site's name.
bool asks_for_foreign_site(const net::Headers& headers) {
    const std::string host = without_port(headers.get("host"));
    return !host.empty() && !net::is_ip_address(host) &&
           !core::equal_ignoring_case(host, "localhost");
}

}  // namespace

std::optional<std::string_view> readable_header(const net::Headers& headers,
                                                std::string_view name) {
    const std::string* value = headers.find(name);
    if (!value) return std::nullopt;
    const bool readable = std::all_of(value->begin(), value->end(),
                                      [](char c) { return (c >= 0x20 && c <= 0x7E) || c == '\t'; });
    return readable ? std::optional<std::string_view>(*value) : std::nullopt;
}

std::optional<std::string> extract_client_api_key(const net::Headers& headers) {
    if (headers.has("x-api-key")) {
        const auto key = readable_header(headers, "x-api-key");
        return key ? std::optional(std::string(core::trim(*key))) : std::nullopt;
    }
    const auto authorization = core::trim(readable_header(headers, "authorization").value_or(""));
    if (!authorization.starts_with("Bearer ") && !authorization.starts_with("bearer "))
        return std::nullopt;
    return std::string(core::trim(authorization.substr(7)));
}

std::string effective_client_key(std::string_view gateway_client_api_key) {
    const auto key = core::trim(gateway_client_api_key);
    return key.empty() ? settings::default_gateway_client_api_key() : std::string(key);
}

bool is_foreign(const std::optional<net::Peer>& peer, const net::Headers& headers) {
    return !peer || !peer->loopback || comes_from_foreign_page(headers) ||
           asks_for_foreign_site(headers);
}

bool may_use_gateway(const std::optional<net::Peer>& peer, const net::Headers& headers,
                     const settings::AppConfig& config,
                     const std::vector<std::string>& accepted_keys) {
    return is_foreign(peer, headers)
               ? validate_remote_request(headers, config, accepted_keys)
               : validate_client_request_with_keys(headers, config, accepted_keys);
}

bool validate_client_request_with_keys(const net::Headers& headers,
                                       const settings::AppConfig& config,
                                       const std::vector<std::string>& accepted_keys) {
    const bool shared = config.binds_non_loopback();
    const auto presented = extract_client_api_key(headers);
    if (!presented) return !shared;
    return *presented == effective_client_key(config.gateway_client_api_key) ||
           (!shared && *presented == settings::default_gateway_client_api_key()) ||
           is_accepted(*presented, accepted_keys);
}

bool validate_remote_request(const net::Headers& headers, const settings::AppConfig& config,
                             const std::vector<std::string>& accepted_keys) {
    const auto presented = extract_client_api_key(headers);
    if (!presented || *presented == settings::default_gateway_client_api_key()) return false;
    return *presented == effective_client_key(config.gateway_client_api_key) ||
           is_accepted(*presented, accepted_keys);
}

}  // namespace ravo::gateway
