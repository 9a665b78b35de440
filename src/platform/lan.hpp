// Finds the addresses at which other machines in the local network can reach this one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace ravo::platform {

// Returns texts such as "192.168.1.20". The first one belongs to the default route: use it for
// links. The others follow in ascending order and may belong to containers or virtual machines.
// Public addresses are only included when there is no private one.
std::vector<std::string> lan_ipv4_addrs();

// Chooses and sorts the addresses for lan_ipv4_addrs. An address is a number with its first part in
// the highest byte.
std::vector<std::string> order_lan_addrs(std::vector<std::uint32_t> addresses,
                                         std::optional<std::uint32_t> of_default_route);

}  // namespace ravo::platform
