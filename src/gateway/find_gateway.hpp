// Finds the running gateway of a configuration. It may run in this program, in the background or in
// a terminal.
//
// "/health" tells to which configuration a gateway belongs. Other programs on the same port may
// answer every path with success, and gateways of other configurations serve other agents. None of
// them may get our keys and conversations. Neither may programs of another user of this machine,
// even when they claim to be ours.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "gateway/policy/traffic_stats.hpp"
#include "net/loop.hpp"

namespace ravo::gateway {

// Returns the id of a configuration directory's gateway. All paths to the directory give the same
// id.
std::string gateway_id(const std::filesystem::path& config_dir);

net::Task<bool> is_reachable(std::string id, std::string host, std::uint16_t port);

// Tries `attempts` times, and waits half a second after each failed try.
net::Task<bool> wait_reachable(std::string id, std::string host, std::uint16_t port, int attempts,
                               net::Sleep sleep = net::sleep);

// Returns the first port, in the given order, at which this gateway answers. All ports are asked at
// the same time.
net::Task<std::optional<std::uint16_t>> probe_first_reachable(std::string id, std::string host,
                                                              std::vector<std::uint16_t> ports);

// Returns what a gateway has counted. `url` is the gateway's address, and `key` lets us in.
net::Task<std::optional<policy::TrafficStatsView>> ask_for_traffic(std::string url,
                                                                   std::string key);

}  // namespace ravo::gateway
