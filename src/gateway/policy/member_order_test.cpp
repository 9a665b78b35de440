#include "gateway/policy/member_order.hpp"

#include <gtest/gtest.h>

#include <numeric>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using std::chrono::milliseconds;

// Returns a box with members named A, B, C and so on.
StrategyBox box(StrategyMode mode, std::vector<std::uint32_t> weights,
                std::vector<std::uint32_t> priorities = {}) {
    StrategyBox box;
    box.id = "box";
    box.mode = mode;
    for (std::size_t i = 0; i < weights.size(); ++i)
        box.members.push_back({"p", std::string(1, char('A' + i)), weights[i],
                               priorities.empty() ? 1 : priorities[i]});
    return box;
}

std::string order(const StrategyBox& box, std::uint64_t rotation,
                  const StrategyRuntime& runtime = {}, core::SteadyTime now = {}) {
    std::string names;
    for (const auto& member : order_members(box, runtime, rotation, now))
        names += member.model_name;
    return names;
}

std::string orders(const StrategyBox& box, int rotations) {
    std::string all;
    for (int rotation = 1; rotation <= rotations; ++rotation)
        all += (rotation > 1 ? " " : "") + order(box, rotation);
    return all;
}

TEST(MemberOrder, FollowsTheModeOfTheBox) {
    using M = StrategyMode;
    const struct {
        StrategyBox box;
        int rotations;
        const char* orders;
    } cases[] = {
        {box(M::Priority, {1, 1, 1}, {2, 1, 1}), 2, "BCA BCA"},
        {box(M::Priority, std::vector(10, 1u), {2, 1, 1, 3, 1, 1, 1, 1, 1, 3}), 1, "BCEFGHIA"},
        {box(M::RoundRobin, {1, 1, 1}), 4, "BCA CAB ABC BCA"},
        {box(M::RoundRobin, {}), 1, ""},
        {box(M::Weighted, {1, 1, 1}), 1, "BCA"},
        {box(M::Weighted, {1, 3, 0}), 2, "AB BA"},
        {box(M::Weighted, {0, 0}), 1, ""},
        {box(M::SpeedThreshold, {1, 1, 1}), 1, "ABC"},
    };
    for (const auto& c : cases) EXPECT_EQ(orders(c.box, c.rotations), c.orders);
}

TEST(MemberOrder, EveryHundredRequestsAreSharedByWeight) {
    for (const auto& weights : std::vector<std::vector<std::uint32_t>>{
             {33, 33, 34}, {50, 50}, {1, 2, 7}, {100, 300, 600}, {1, 1, 1, 1, 1}}) {
        const StrategyBox shared = box(StrategyMode::Weighted, weights);
        const double total = std::accumulate(weights.begin(), weights.end(), 0.0);
        for (int start = 1; start < 10'000; start += 100) {
            std::vector<int> first(weights.size());
            for (int i = 0; i < 100; ++i) ++first[order(shared, start + i)[0] - 'A'];
            for (std::size_t i = 0; i < weights.size(); ++i)
                EXPECT_NEAR(first[i], weights[i] * 100 / total, 3) << start;
        }
    }
}

TEST(MemberOrder, SlowAndRestingMembersComeLast) {
    const core::FakeClock clock;
    StrategyBox speed = box(StrategyMode::SpeedThreshold, {1, 1, 1, 1}, {2, 1, 1, 1});
    speed.speed_threshold_ms = 500;
    StrategyRuntime runtime;
    runtime.record_success("box::p::A", 800);
    runtime.record_success("box::p::B", 300);
    runtime.record_success("box::p::D", 100);
    EXPECT_EQ(order(speed, 1, runtime, clock.steady()), "DBCA");
    runtime.record_failure("box::p::D", "down", "", 1000, clock.steady());
    EXPECT_EQ(order(speed, 1, runtime, clock.steady()), "BCDA");
    EXPECT_EQ(order(speed, 1, runtime, clock.steady() + milliseconds(1000)), "DBCA");
    speed.speed_threshold_ms.reset();
    EXPECT_EQ(order(speed, 1, runtime, clock.steady()), "BACD");
}

TEST(StrategyRuntime, RemembersFailuresUntilTheNextSuccess) {
    core::FakeClock clock;
    StrategyRuntime runtime;
    const StrategyBox one = box(StrategyMode::Priority, {1});
    const auto shown = [&] { return core::write_json(member_statuses(one, runtime, clock)); };
    const std::string key = member_key("box", "p", "A");
    EXPECT_EQ(shown(),
              R"([{"providerId":"p","modelName":"A","lastLatencyMs":null,)"
              R"("consecutiveFailures":0,"cooldownUntil":null,"lastError":null,"reason":""}])");

    runtime.record_success(key, 70);
    runtime.record_failure(key, "first", "", 1500, clock.steady());
    runtime.record_failure(key, "second", "busy", std::nullopt, clock.steady());
    EXPECT_EQ(shown(), R"([{"providerId":"p","modelName":"A","lastLatencyMs":70,)"
                       R"("consecutiveFailures":2,"cooldownUntil":"2026-01-05T09:30:01.500Z",)"
                       R"("lastError":"second","reason":"busy"}])");
    runtime.record_failure(key, "", "", 0, clock.steady());
    EXPECT_EQ(runtime.status(key).cooldown_until, clock.steady() + milliseconds(1));

    // The longest possible rest. The member rests, but there is no date to show.
    clock.advance(std::chrono::hours(1));
    runtime.record_failure(key, "", "", UINT64_MAX, clock.steady());
    EXPECT_GT(*runtime.status(key).cooldown_until, clock.steady() + std::chrono::years(100));
    EXPECT_FALSE(member_statuses(one, runtime, clock)[0].cooldown_until);

    runtime.record_success(key, 5);
    EXPECT_EQ(shown(),
              R"([{"providerId":"p","modelName":"A","lastLatencyMs":5,)"
              R"("consecutiveFailures":0,"cooldownUntil":null,"lastError":null,"reason":""}])");
    EXPECT_EQ(runtime.next_rotation("box"), 1u);
    EXPECT_EQ(runtime.next_rotation("box"), 2u);
    EXPECT_EQ(runtime.next_rotation("other"), 1u);
}

}  // namespace
}  // namespace ravo::policy
