#include "gateway/request/bodies.hpp"

#include <gtest/gtest.h>

namespace ravo::gateway {
namespace {

// Gives the same piece several times.
class Repeated : public net::Body {
public:
    Repeated(std::string piece, int times) : piece_(std::move(piece)), times_(times) {}
    net::Task<core::Result<std::string>> next() override {
        co_return times_-- > 0 ? piece_ : std::string();
    }

private:
    const std::string piece_;
    int times_;
};

// Reads a body without keeping it. Returns whether it came to its end.
bool is_whole(net::Body& body) {
    for (;;) {
        auto next = body.next();
        next.start();
        const auto piece = next.take();
        if (!piece || piece->empty()) return piece.has_value();
    }
}

TEST(LimitAnswer, EndsWhatNoModelWouldSay) {
    const struct {
        const char* name;
        int megabytes;
        const char* end;
        bool passes;
    } cases[] = {
        {"a picture", 50, "", true},
        {"a line without an end", 70, "", false},
        {"many events", 100, "\n", true},
        {"events without an end", 140, "\n", false},
    };
    for (const auto& c : cases) {
        const std::string piece = std::string(1'000'000, 'x') + c.end;
        const auto answer = limit_answer(std::make_unique<Repeated>(piece, c.megabytes));
        EXPECT_EQ(is_whole(*answer), c.passes) << c.name;
    }
}

}  // namespace
}  // namespace ravo::gateway
