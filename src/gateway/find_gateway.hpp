// Whether a gateway of the user answers, wherever it runs: in this program, in the background or in
// a terminal. A gateway is there when "/health" at its address says so: other programs on the same
// port may answer every path with success, and must not be given keys. Nor must gateways of other
// users of this machine: they would see all conversations.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "gateway/policy/traffic_stats.hpp"
#include "net/loop.hpp"

namespace ravo::gateway {

net::Task<bool> is_reachable(std::string host, std::uint16_t port);

// Tries that often, with half a second after each try that failed.
net::Task<bool> wait_reachable(std::string host, std::uint16_t port, int attempts,
                               net::Sleep sleep = net::sleep);

// The first of the ports, in their order, that answers. They are asked all at once.
net::Task<std::optional<std::uint16_t>> probe_first_reachable(std::string host,
                                                              std::vector<std::uint16_t> ports);

// What a gateway has counted; `url` is its address and `key` opens it.
net::Task<std::optional<policy::TrafficStatsView>> ask_for_traffic(std::string url,
                                                                   std::string key);

}  // namespace ravo::gateway
