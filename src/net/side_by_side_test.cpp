/*
 * Works wait at gates that the tests open by hand, which fixes the order of starts and ends; the
 * failure test brings its own work.
 */
#include "net/side_by_side.hpp"

#include <gmock/gmock.h>

#include "net/job.hpp"
#include "net/loop.hpp"

using namespace ravo;
using namespace ravo::net;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// Work that ends when the test says so.
struct SideBySide : testing::Test {
    std::function<Task<>(std::size_t)> work = [this](std::size_t i) -> Task<> {
        struct Running {
            int& count;
            // Also runs when a waiting work is destroyed, so a count of 0 shows that none is left.
            ~Running() { --count; }
        } const here{running};
        ++running;
        started.push_back(i);
        co_await gates[i];
        ended.push_back(i);
    };

    Loops loops{1};
    std::array<Gate, 5> gates;
    std::vector<std::size_t> started, ended;
    int running = 0;
};

}  // namespace

TEST_F(SideBySide, TheNextStartsWhenAnyHasEnded) {
    loops.run([&]() -> Task<> {
        Job<> all(side_by_side(3, gates.size(), work));
        EXPECT_THAT(started, ElementsAre(0, 1, 2));
        gates[1].open();
        EXPECT_THAT(started, ElementsAre(0, 1, 2, 3));
        // Gate 4 opens before its work exists and stays open. Opening gate 3 ends work 3 and
        // starts work 4, which passes at once, hence 3, 4, 2, 0.
        for (const int i : {4, 3, 2, 0}) gates[i].open();
        EXPECT_TRUE(all.done());
        all.take();
        co_return;
    });
    EXPECT_THAT(ended, ElementsAre(1, 3, 4, 2, 0));
}

TEST_F(SideBySide, WhoIsLateIsDropped) {
    loops.run([&]() -> Task<> {
        // Work 0 passes and so closes its gate again. In the second call it waits, like work 1.
        gates[0].open();
        co_await side_by_side(2, gates.size(), work, 1ms);
        EXPECT_EQ(running, 0);
        { const Job<> left(side_by_side(2, gates.size(), work)); }
        EXPECT_EQ(running, 0);
    });
    EXPECT_THAT(ended, ElementsAre(0));
}
TEST_F(SideBySide, AFailureIsThatOfAll) {
    const auto fail = [](std::size_t) -> Task<> {
        co_await sleep(0ns);
        throw std::runtime_error("no");
    };
    EXPECT_THROW(loops.run([&] { return side_by_side(2, 3, fail); }), std::runtime_error);
}
