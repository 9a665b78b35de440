#include "gateway/policy/retry_budget.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using namespace std::chrono;

TEST(RetryBudget, GrantsPausesUntilTheTimeIsOver) {
    const struct {
        const char* name;
        RetryLimits limits;
        seconds work;  // how long the upstreams work between two pauses
        std::vector<seconds> wanted;
        std::vector<nanoseconds> granted;
    } cases[] = {
        {"long pauses are capped", {10s, 4s}, 0s, {6s, 6s, 6s}, {4s, 4s}},
        {"short pauses pass unchanged", {10s, 4s}, 0s, {1s, 2s}, {1s, 2s}},
        {"work counts, too", {20s, 4s}, 10s, {2s, 2s, 2s}, {2s}},
        {"no budget, no pause", {0s, 4s}, 0s, {1s}, {}},
    };
    for (const auto& c : cases) {
        core::FakeClock clock;
        const RetryBudget budget(c.limits, clock.steady(), clock);
        std::vector<nanoseconds> granted;
        for (const auto wanted : c.wanted) {
            clock.advance(c.work);
            const auto pause = budget.admit(wanted);
            if (!pause) continue;
            granted.push_back(*pause);
            clock.advance(*pause);
        }
        EXPECT_EQ(granted, c.granted) << c.name;
    }
}

TEST(RetryBudget, CoversWaitsThatAnUpstreamNames) {
    core::FakeClock clock;
    const RetryBudget budget({10s, 4s}, clock.steady(), clock);
    const auto covers = [&](seconds time, bool is_named) {
        return budget.covers({time, RetryReason::Quota, is_named});
    };
    EXPECT_TRUE(covers(9s, true));
    EXPECT_FALSE(covers(10s, true));
    EXPECT_TRUE(covers(10s, false)) << "a guess";
    clock.advance(8s);
    EXPECT_FALSE(covers(3s, true));
    const RetryBudget impatient({480s, 2s}, clock.steady(), clock);
    EXPECT_TRUE(impatient.covers({14s, RetryReason::Quota, true}));
    EXPECT_FALSE(impatient.covers({15s, RetryReason::Quota, true}));
}

TEST(RetryBudget, TakesItsLimitsFromTheSettings) {
    settings::AppConfig config;
    EXPECT_EQ(retry_limits(config).total, 480s);
    EXPECT_EQ(retry_limits(config).single, 60s);

    const core::FakeClock clock;
    const auto grants = [&](nanoseconds wanted) {
        return RetryBudget(retry_limits(config), clock.steady(), clock).admit(wanted);
    };
    config.upstream_retry_budget_ms = UINT64_MAX;
    config.upstream_retry_single_ms = UINT64_MAX;
    EXPECT_EQ(grants(hours(24 * 365)), hours(24 * 365));

    config.upstream_retry_budget_ms = 1500;
    config.upstream_retry_single_ms = 0;
    EXPECT_EQ(retry_limits(config).total, 1500ms);
    EXPECT_EQ(grants(2s), 1ms);
}

}  // namespace
}  // namespace ravo::policy
