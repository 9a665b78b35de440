// The addresses at which other machines of the local network reach this one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace ravo::platform {

// As texts ("192.168.1.20"), ascending. Public addresses only when there are no private ones.
std::vector<std::string> lan_ipv4_addrs();

// The ordering and sifting behind it; an address is a number, its first part in the highest byte.
std::vector<std::string> order_lan_addrs(std::vector<std::uint32_t> addresses);

// The one to build links with: the first private address, else the first of all.
std::optional<std::string> preferred_lan_host(const std::vector<std::string>& addresses);

}  // namespace ravo::platform
