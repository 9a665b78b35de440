#include "platform/lan.hpp"

#include <arpa/inet.h>
#include <gtest/gtest.h>

using namespace ravo::platform;
using Texts = std::vector<std::string>;

TEST(Lan, TheAddressOfTheDefaultRouteComesFirst) {
    const auto number = [](const std::string& text) { return ntohl(inet_addr(text.c_str())); };
    const struct {
        Texts interfaces;
        const char* route;  // null: the machine has no default route
        Texts expected;
    } cases[] = {
        {{"172.17.0.1", "192.168.1.20", "10.0.0.5"},
         "192.168.1.20",
         {"192.168.1.20", "10.0.0.5", "172.17.0.1"}},
        {{"172.17.0.1", "203.0.113.7"}, "203.0.113.7", {"203.0.113.7", "172.17.0.1"}},
        {{"198.51.100.1", "10.0.0.5"}, "10.0.0.5", {"10.0.0.5"}},
        {{"10.0.0.5"}, "127.0.0.1", {"10.0.0.5"}},
        {{}, "10.0.0.5", {"10.0.0.5"}},
        {{"127.0.0.1", "169.254.3.4", "192.168.1.20", "10.0.0.5"},
         nullptr,
         {"10.0.0.5", "192.168.1.20"}},
        {{"203.0.113.7"}, nullptr, {"203.0.113.7"}},
        {{"172.15.0.1", "172.16.0.1", "172.32.0.1"}, nullptr, {"172.16.0.1"}},
        {{"203.0.113.7", "198.51.100.1", "203.0.113.7"}, nullptr, {"198.51.100.1", "203.0.113.7"}},
        {{"0.0.0.0", "224.0.0.1", "239.1.2.3"}, nullptr, {}},
    };
    for (const auto& c : cases) {
        std::vector<std::uint32_t> addresses;
        for (const auto& text : c.interfaces) addresses.push_back(number(text));
        const auto route = c.route ? std::optional(number(c.route)) : std::nullopt;
        EXPECT_EQ(order_lan_addrs(addresses, route), c.expected)
            << testing::PrintToString(c.expected);
    }
}
