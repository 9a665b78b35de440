// Whether the gateway of a configuration answers, wherever it runs: in this program, in the
// background or in a terminal.
//
// "/health" tells whose it is. Other programs on the same port may answer every path with success,
// and gateways of other configurations serve other agents: none of them may be given our keys and
// conversations. Nor may programs of another user of this machine, even when they claim to be ours.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "gateway/policy/traffic_stats.hpp"
#include "net/loop.hpp"

namespace ravo::gateway {

// The same for all programs that use this configuration directory, by any path to it.
std::string gateway_id(const std::filesystem::path& config_dir);

net::Task<bool> is_reachable(std::string id, std::string host, std::uint16_t port);

// Tries that often, with half a second after each try that failed.
net::Task<bool> wait_reachable(std::string id, std::string host, std::uint16_t port, int attempts,
                               net::Sleep sleep = net::sleep);

// The first of the ports, in their order, that answers. They are asked all at once.
net::Task<std::optional<std::uint16_t>> probe_first_reachable(std::string id, std::string host,
                                                              std::vector<std::uint16_t> ports);

// Gateways of earlier versions have no id, and nothing but their process tells whose they are.
net::Task<bool> is_without_id(std::string host, std::uint16_t port);

// What a gateway has counted; `url` is its address and `key` opens it.
net::Task<std::optional<policy::TrafficStatsView>> ask_for_traffic(std::string url,
                                                                   std::string key);

}  // namespace ravo::gateway
