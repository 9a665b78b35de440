#include "platform/lan.hpp"

#include <arpa/inet.h>
#include <gtest/gtest.h>

using namespace ravo::platform;
using Texts = std::vector<std::string>;

TEST(Lan, PrivateAddressesComeAloneAndInOrder) {
    const struct {
        Texts interfaces, expected;
    } cases[] = {
        {{"127.0.0.1", "169.254.3.4", "192.168.1.20", "10.0.0.5"}, {"10.0.0.5", "192.168.1.20"}},
        {{"203.0.113.7"}, {"203.0.113.7"}},
        {{"172.15.0.1", "172.16.0.1", "172.32.0.1"}, {"172.16.0.1"}},
        {{"203.0.113.7", "198.51.100.1", "203.0.113.7"}, {"198.51.100.1", "203.0.113.7"}},
        {{"0.0.0.0", "224.0.0.1", "239.1.2.3"}, {}},
    };
    for (const auto& c : cases) {
        std::vector<std::uint32_t> addresses;
        for (const auto& text : c.interfaces) addresses.push_back(ntohl(inet_addr(text.c_str())));
        EXPECT_EQ(order_lan_addrs(addresses), c.expected) << c.interfaces.front();
    }
}

TEST(Lan, LinksPreferAPrivateAddress) {
    EXPECT_EQ(preferred_lan_host({"203.0.113.7", "192.168.1.20"}), "192.168.1.20");
    EXPECT_EQ(preferred_lan_host({"203.0.113.7"}), "203.0.113.7");
    EXPECT_EQ(preferred_lan_host({}), std::nullopt);
}
