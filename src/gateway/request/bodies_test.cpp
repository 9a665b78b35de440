#include "gateway/request/bodies.hpp"

#include <gtest/gtest.h>

namespace ravo::gateway {
namespace {

core::Result<std::string> read(net::Body& body) {
    auto reading = net::read_all(body);
    reading.start();
    return reading.take();
}

TEST(LimitAnswer, EndsWhatNoModelWouldSay) {
    const struct {
        const char* name;
        std::size_t pieces, size;
        const char* end;
        bool passes;
    } cases[] = {
        {"a picture", 50, 1'000'000, "", true},
        {"a line without an end", 70, 1'000'000, "", false},
        {"many events", 100, 1'000'000, "\n", true},
        {"events without an end", 140, 1'000'000, "\n", false},
    };
    for (const auto& c : cases) {
        std::vector<std::string> pieces(c.pieces, std::string(c.size, 'x') + c.end);
        const auto answer = limit_answer(net::pieces_body(std::move(pieces)));
        EXPECT_EQ(read(*answer).has_value(), c.passes) << c.name;
    }
}

}  // namespace
}  // namespace ravo::gateway
