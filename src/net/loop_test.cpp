#include "net/loop.hpp"

#include <gtest/gtest.h>

#include <atomic>

#include "core/testing.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace ravo::net;
using namespace std::chrono_literals;

namespace {

// Notes when it is destroyed.
struct Trace {
    Trace(std::atomic<int>& ends) : ends(ends) {}
    ~Trace() { ++ends; }
    std::atomic<int>& ends;
};

TEST(Loops, BringResultsAndFailuresBack) {
    Loops loops(1);
    EXPECT_EQ(loops.run([]() -> Task<int> {
        int value = co_await run_blocking([] { return 20; });
        co_await sleep(1ms);
        value += co_await run_blocking([] { return 22; });
        co_return value;
    }),
              42);
    EXPECT_THROW(loops.run([]() -> Task<void> {
        co_await run_blocking([] { throw std::runtime_error("no"); });
    }),
                 std::runtime_error);
    const core::LogCapture log;
    loops.start([]() -> Task<void> {
        co_await sleep(0ms);
        throw std::runtime_error("no task waits");
    });
    EXPECT_TRUE(eventually([&] { return log.has("background task failed error=no task waits"); }));
}

TEST(Loops, RunAsMuchBlockingWorkAtOnceAsThereIs) {
    Loops loops(1);
    std::atomic<int> there = 0;
    loops.run([&]() -> Task<void> {
        std::list<Job<void>> jobs;
        for (int i = 0; i < 10; ++i)
            jobs.emplace_back(run_blocking([&] {
                ++there;
                if (!eventually([&] { return there == 10; })) throw std::runtime_error("alone");
            }));
        for (auto& job : jobs) {
            co_await job.wait_for(10s);
            job.take();
        }
    });
}

TEST(Loops, DropWhatStillWaits) {
    std::atomic<int> ends = 0;
    std::atomic<bool> worked = false;
    {
        Loops loops(2);
        std::atomic<int> begun = 0;
        loops.start([&]() -> Task<void> {
            const Trace trace(ends);
            ++begun;
            co_await sleep(1h);
        });
        loops.start([&]() -> Task<void> {
            const Trace trace(ends);
            co_await run_blocking([&] {
                ++begun;
                std::this_thread::sleep_for(20ms);
                worked = true;
            });
        });
        EXPECT_TRUE(eventually([&] { return begun == 2; }));
    }
    EXPECT_EQ(ends, 2);
    EXPECT_TRUE(worked) << "work that has begun ends";
}

TEST(Job, IsWaitedForInPartsAndCanBeDropped) {
    Loops loops(1);
    std::atomic<int> ends = 0;
    loops.run([&]() -> Task<void> {
        const auto work = [&](std::chrono::milliseconds time) -> Task<int> {
            const Trace trace(ends);
            co_await sleep(time);
            co_return 7;
        };
        Job<int> job(work(20ms));
        int waits = 0;
        for (;;) {
            const bool done = co_await job.wait_for(1ms);
            if (done) break;
            ++waits;
        }
        EXPECT_GE(waits, 1);
        EXPECT_EQ(job.take(), 7);
        EXPECT_EQ(ends, 1);

        std::optional<Job<int>> dropped(work(1h));
        {
            // The waiting task is destroyed before the job ends. The job must not resume it.
            Job<bool> waiter(dropped->wait_for(1h));
        }
        dropped.reset();
        EXPECT_EQ(ends, 2);

        // The job destroys itself when it ends.
        std::optional<Job<int>> self(work(1ms));
        self->when_done([&] { self.reset(); });
        while (self) co_await sleep(1ms);
    });
    EXPECT_EQ(ends, 3);
}

}  // namespace
