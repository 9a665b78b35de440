// Who sends a request.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/clock.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// A client that presented an accepted key.
struct InboundTarget {
    std::string client_key;  // as presented
    std::string client_label;
    std::string client_ip;  // empty when unknown
};

// Nobody when the request presents no key or none of these.
std::optional<InboundTarget> inbound_target(const net::Headers& headers,
                                            const std::vector<std::string>& accepted_keys,
                                            const std::optional<net::Peer>& peer);

// The short name of the program behind a request, by its User-Agent.
std::string client_label_of(const net::Headers& headers);

// Names a request in the log: the time and a number, both hexadecimal.
std::string new_request_id(core::UtcTime now);

}  // namespace ravo::gateway
