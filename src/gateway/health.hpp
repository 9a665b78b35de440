// Whether a gateway answers, whoever runs it: this program, a process in the background or a
// terminal. A gateway is there when "/health" at its address says so: other programs on the same
// port may answer every path with success, and must not be given keys.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "net/loop.hpp"

namespace ravo::gateway {

net::Task<bool> is_reachable(std::string host, std::uint16_t port);

// Tries that often, with half a second after each try that failed.
net::Task<bool> wait_reachable(std::string host, std::uint16_t port, int attempts,
                               net::Sleep sleep = net::sleep);

// The first of the ports, in their order, that answers. They are asked all at once.
net::Task<std::optional<std::uint16_t>> probe_first_reachable(std::string host,
                                                              std::vector<std::uint16_t> ports);

}  // namespace ravo::gateway
