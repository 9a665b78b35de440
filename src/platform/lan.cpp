#include "platform/lan.hpp"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>

#include "core/descriptor.hpp"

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

std::uint32_t number(const sockaddr* address) {
    return ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
}

std::vector<std::uint32_t> interface_addresses() {
    std::vector<std::uint32_t> addresses;
    ifaddrs* interfaces = nullptr;
    if (::getifaddrs(&interfaces) != 0) return addresses;
    for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next)
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET)
            addresses.push_back(number(entry->ifa_addr));
    ::freeifaddrs(interfaces);
    return addresses;
}

// Returns the address that this machine would use on the internet. Connecting a datagram socket
// sends nothing, it only chooses the route.
std::optional<std::uint32_t> default_route_address() {
    const core::Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(80);
    address.sin_addr.s_addr = htonl(0x01010101);
    socklen_t size = sizeof address;
    auto* any = reinterpret_cast<sockaddr*>(&address);
    if (!socket || ::connect(*socket, any, size) != 0 || ::getsockname(*socket, any, &size) != 0)
        return std::nullopt;
    return number(any);
}

}  // namespace

std::vector<std::string> lan_ipv4_addrs() {
    return order_lan_addrs(interface_addresses(), default_route_address());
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
