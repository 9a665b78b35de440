#include "platform/listeners.hpp"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "core/descriptor.hpp"

using namespace ravo::platform;

TEST(Listeners, BelongToTheUserWhoseProgramServes) {
    const struct {
        int family;
        const char *bound, *asked;
        bool found;
    } cases[] = {{AF_INET, "127.0.0.1", "localhost", true},
                 {AF_INET, "0.0.0.0", "127.0.0.1", true},
                 {AF_INET, "127.0.0.2", "127.0.0.1", false},
                 {AF_INET6, "::", "127.0.0.1", true},
                 {AF_INET6, "::1", "::1", true},
                 {AF_INET, "127.0.0.1", "::1", false}};
    for (const auto& c : cases) {
        sockaddr_in6 six{};
        sockaddr_in four{};
        six.sin6_family = AF_INET6;
        four.sin_family = AF_INET;
        ::inet_pton(c.family, c.bound,
                    c.family == AF_INET ? static_cast<void*>(&four.sin_addr) : &six.sin6_addr);
        auto* address = c.family == AF_INET ? reinterpret_cast<sockaddr*>(&four)
                                            : reinterpret_cast<sockaddr*>(&six);
        socklen_t size = c.family == AF_INET ? sizeof four : sizeof six;
        const ravo::core::Descriptor socket(::socket(c.family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (::bind(*socket, address, size) != 0) continue;  // this machine has no IPv6
        ASSERT_EQ(::getsockname(*socket, address, &size), 0);
        const std::uint16_t port = ntohs(c.family == AF_INET ? four.sin_port : six.sin6_port);
        EXPECT_EQ(owner_of_listener(c.asked, port), std::nullopt) << "not listening yet";
        ASSERT_EQ(::listen(*socket, 1), 0);
        const auto owner = owner_of_listener(c.asked, port);
        EXPECT_EQ(owner.has_value(), c.found) << c.bound << " " << c.asked;
        EXPECT_EQ(owner.value_or(::geteuid()), ::geteuid());
    }
    EXPECT_EQ(owner_of_listener("elsewhere.example", 80), std::nullopt);
}
