// The addresses at which other machines of the local network reach this one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace ravo::platform {

// As texts ("192.168.1.20"), the one to build links with first: that of the default route. The
// others may belong to containers and virtual machines. They are ascending, and public ones are
// among them only when there are no private ones.
std::vector<std::string> lan_ipv4_addrs();

// The ordering and sifting behind it; an address is a number, its first part in the highest byte.
std::vector<std::string> order_lan_addrs(std::vector<std::uint32_t> addresses,
                                         std::optional<std::uint32_t> of_default_route);

}  // namespace ravo::platform
