// Whether a request may use the gateway.
//
// Programs on this machine need no key as long as the gateway is not shared with the network.
// Everybody else presents one.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/http.hpp"
#include "settings/config.hpp"

namespace ravo::gateway {

// A header's value when every byte of it is visible ASCII, a blank or a tab; others say nothing.
std::optional<std::string_view> readable_header(const net::Headers& headers, std::string_view name);

// The key that a request presents, in `x-api-key` or as a bearer token. May be empty.
std::optional<std::string> extract_client_api_key(const net::Headers& headers);

// The key of the settings, or the built-in one when that is blank.
std::string effective_client_key(std::string_view gateway_client_api_key);

// Whether a request comes from another machine, or from a web page that the user's browser shows:
// it reaches us from this machine too, and may have a name that leads here.
bool is_foreign(const std::optional<net::Peer>& peer, const net::Headers& headers);

// Picks the rule by where the request comes from. `accepted_keys` are those of the enabled client
// keys, trimmed.
bool may_use_gateway(const std::optional<net::Peer>& peer, const net::Headers& headers,
                     const settings::AppConfig& config,
                     const std::vector<std::string>& accepted_keys);

// For programs on this machine.
bool validate_client_request_with_keys(const net::Headers& headers,
                                       const settings::AppConfig& config,
                                       const std::vector<std::string>& accepted_keys);
// For everybody else. The built-in key, which everybody knows, opens nothing here.
bool validate_remote_request(const net::Headers& headers, const settings::AppConfig& config,
                             const std::vector<std::string>& accepted_keys);

}  // namespace ravo::gateway
