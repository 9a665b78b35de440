// Who sends a request, and whether it may use the gateway.
//
// Programs on this machine need no key as long as the gateway is not shared with the network. All
// other clients must present one.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "gateway/protocol/messages_client.hpp"
#include "net/http.hpp"
#include "settings/config.hpp"

namespace ravo::gateway {

// What is known about a client when its request arrives.
struct Client {
    std::string name;                                // of the program, from its User-Agent
    std::optional<protocol::MessagesClient> speaks;  // only for programs that speak Messages
    bool local = false;                              // the opposite of is_foreign
    std::string address;                             // empty when unknown
    std::optional<std::string> key;                  // the first one in the request, may be empty
    std::string key_name;  // the name under which the key's use is counted
};
// Returns the keys in `x-api-key` and in `authorization`. Claude Code sends both when the user's
// terminal still has a key for the vendor.
std::vector<std::string> presented_keys(const net::Headers& headers);
Client client_of(const std::optional<net::Peer>& peer, const net::Headers& headers);

// Whether a request comes from another machine, or from a web page in the user's browser. A page's
// request also arrives from this machine, and the name of its site may lead to this machine.
bool is_foreign(const std::optional<net::Peer>& peer, const net::Headers& headers);

// Whether the client must show a key.
bool needs_key(const Client& client, const settings::AppConfig& config);
// `accepted_keys` are the enabled client keys, without blanks around them.
bool may_use_gateway(const Client& client, const settings::AppConfig& config,
                     const std::vector<std::string>& accepted_keys);

// Whether this is the gateway's own key, or the built-in one. Colleagues have other keys.
bool is_own_key(std::string_view key, const settings::AppConfig& config);

// Whether every byte is visible ASCII, a blank or a tab.
bool is_readable(std::string_view value);
// Returns a header's value, or nothing when it is missing or not readable.
std::optional<std::string_view> readable_header(const net::Headers& headers, std::string_view name);

}  // namespace ravo::gateway
