#include "platform/lan.hpp"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

#include <algorithm>
#include <fstream>

namespace ravo::platform {
namespace {

// Returns false for loopback, "any", link-local and multicast addresses: no other machine reaches
// them.
bool is_reachable(std::uint32_t address) {
    return address != 0 && address >> 24 != 127 && address >> 16 != 0xA9FE && address >> 28 != 0xE;
}

bool is_private(std::uint32_t address) {
    return address >> 24 == 10 || address >> 20 == 0xAC1 || address >> 16 == 0xC0A8;
}

struct Interface {
    std::string name;
    std::uint32_t address = 0;
    bool is_tunnel = false;  // of a VPN or a proxy
};

std::vector<Interface> find_interfaces() {
    std::vector<Interface> found;
    ifaddrs* interfaces = nullptr;
    if (::getifaddrs(&interfaces) != 0) return found;
    for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next)
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET)
            found.push_back(
                {entry->ifa_name,
                 ntohl(reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr),
                 (entry->ifa_flags & IFF_POINTOPOINT) != 0});
    ::freeifaddrs(interfaces);
    return found;
}

// Returns this machine's address on the side of the router. While a VPN or a proxy takes all
// requests to the internet, its route comes first, but other machines can't reach its address.
std::optional<std::uint32_t> default_route_address(const std::vector<Interface>& interfaces) {
    std::ifstream routes("/proc/net/route");
    for (std::string line; std::getline(routes, line);)
        for (const auto& [name, address, is_tunnel] : interfaces)
            if (!is_tunnel && line.starts_with(name + "\t00000000\t")) return address;
    return std::nullopt;
}

}  // namespace

std::vector<std::string> lan_ipv4_addrs() {
    const auto interfaces = find_interfaces();
    std::vector<std::uint32_t> addresses;
    for (const auto& interface : interfaces) addresses.push_back(interface.address);
    return order_lan_addrs(std::move(addresses), default_route_address(interfaces));
}

std::vector<std::string> order_lan_addrs(std::vector<std::uint32_t> addresses,
                                         std::optional<std::uint32_t> of_default_route) {
    if (of_default_route) addresses.push_back(*of_default_route);
    std::erase_if(addresses, [](std::uint32_t address) { return !is_reachable(address); });
    const auto is_first = [&](std::uint32_t address) { return address == of_default_route; };
    if (std::ranges::any_of(addresses, is_private))
        std::erase_if(addresses, [&](std::uint32_t address) {
            return !is_private(address) && !is_first(address);
        });
    std::ranges::sort(addresses);
    const auto repeated = std::ranges::unique(addresses);
    addresses.erase(repeated.begin(), repeated.end());
    std::ranges::stable_partition(addresses, is_first);

    std::vector<std::string> texts;
    for (const std::uint32_t address : addresses) {
        const in_addr binary{htonl(address)};
        char text[INET_ADDRSTRLEN];
        texts.emplace_back(::inet_ntop(AF_INET, &binary, text, sizeof text));
    }
    return texts;
}

}  // namespace ravo::platform
