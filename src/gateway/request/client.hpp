// Who sends a request, and whether it may use the gateway.
//
// Programs on this machine need no key as long as the gateway is not shared with the network.
// All others present one.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "gateway/protocol/messages_client.hpp"
#include "net/http.hpp"
#include "settings/config.hpp"

namespace ravo::gateway {

// Read off a request once, when it comes in.
struct Client {
    std::string name;                                // of its program, by its User-Agent
    std::optional<protocol::MessagesClient> speaks;  // Messages, if it is one of those
    bool local = false;                              // not foreign
    std::string address;                             // empty when unknown
    std::optional<std::string> key;                  // the first presented one, may be empty
    std::string key_name;  // the name under which the key's use is counted
};
// The keys in `x-api-key` and in `authorization`. Claude Code sends both when the user's terminal
// still has a key for the vendor.
std::vector<std::string> presented_keys(const net::Headers& headers);
Client client_of(const std::optional<net::Peer>& peer, const net::Headers& headers);

// Whether a request comes from another machine, or from a web page that the user's browser shows:
// it reaches us from this machine too, and may have a name that leads here.
bool is_foreign(const std::optional<net::Peer>& peer, const net::Headers& headers);

// `accepted_keys` are those of the enabled client keys, trimmed.
bool may_use_gateway(const Client& client, const settings::AppConfig& config,
                     const std::vector<std::string>& accepted_keys);

// Every byte is visible ASCII, a blank or a tab.
bool is_readable(std::string_view value);
// A header's value when it is readable; others say nothing.
std::optional<std::string_view> readable_header(const net::Headers& headers, std::string_view name);

}  // namespace ravo::gateway
