#include "gateway/policy/retry_budget.hpp"

#include <gtest/gtest.h>

namespace ravo::policy {
namespace {

using namespace std::chrono;

TEST(RetryBudget, GrantsPausesUntilTheTotalIsSpent) {
    const struct {
        const char* name;
        RetryLimits limits;
        std::vector<seconds> wanted;
        std::vector<nanoseconds> granted;
    } cases[] = {
        {"long pauses are capped, the last is cut", {10s, 4s}, {6s, 6s, 6s, 6s}, {4s, 4s, 2s}},
        {"short pauses pass unchanged", {10s, 4s}, {1s, 0s, 2s}, {1s, 2s}},
        {"no budget, no pause", {0s, 4s}, {1s}, {}},
    };
    for (const auto& c : cases) {
        RetryBudget budget(c.limits);
        std::vector<nanoseconds> granted;
        for (const auto wanted : c.wanted)
            if (const auto pause = budget.admit(wanted)) granted.push_back(*pause);
        EXPECT_EQ(granted, c.granted) << c.name;
    }
}

TEST(RetryBudget, TakesItsLimitsFromTheSettings) {
    settings::AppConfig config;
    EXPECT_EQ(retry_limits(config).total, 480s);
    EXPECT_EQ(retry_limits(config).single, 60s);

    config.upstream_retry_budget_ms = UINT64_MAX;
    config.upstream_retry_single_ms = UINT64_MAX;
    RetryBudget endless(retry_limits(config));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(endless.admit(hours(24 * 365)), hours(24 * 365));

    config.upstream_retry_budget_ms = 1500;
    config.upstream_retry_single_ms = 0;
    EXPECT_EQ(retry_limits(config).total, 1500ms);
    EXPECT_EQ(RetryBudget(retry_limits(config)).admit(2s), 1ms);
}

}  // namespace
}  // namespace ravo::policy
