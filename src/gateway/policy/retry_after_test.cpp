#include "gateway/policy/retry_after.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using namespace std::chrono;

TEST(RetryAfter, ComesFromTheHeaderOrElseFromTheBody) {
    const core::FakeClock clock("2026-01-05T09:30:00.250Z");
    const std::string body = R"({"retry_after":3})";
    const struct {
        std::string header, body;
        nanoseconds expected;
    } cases[] = {
        {" 1.5 ", body, 1500ms},
        {"0", body, 0s},
        {"Mon, 05 Jan 2026 09:31:00 GMT", body, 59750ms},
        {"Mon, 05 Jan 2026 09:29:00 GMT", body, 0s},
        {"Mon, 01 Jan 0001 00:00:00 GMT", body, 0s},  // some programs write "no time" like this
        {"1e3", body, 3s},
        {"-3", body, 3s},
        {"soon", "", 5s},
        {"3 4", "", 5s},
        {"99999999999", "", nanoseconds::max()},  // 3000 years
        {"99999999999999999999", body, 3s},
        {"", R"({"error":{"retry_after":12.5}})", 12500ms},
        {"", R"({"error":{"metadata":{"retry_after":4}}})", 4s},
        {"", R"({"retry_after":"12"})", 5s},
        {"", R"({"retry_after":-1})", 5s},
        {"", R"({"retry_after":3,"error":{"retry_after":"12"}})", 5s},
        {"", "Rate limit reached for gpt-5. Please try again in 1.2s. Visit the page.", 1200ms},
        {"", "Please try again in 7m12.5s.", 432500ms},
        {"", "Please try again in 6ms.", 6ms},
        {"", "max RPM: 3, please try again after 1 seconds", 1s},
        {"", "Please retry after 1 minute 30 seconds.", 90s},
        {"", "Please try again in a few minutes, or in 3 hours", 5s},
        {"", R"([{"error":{"details":[{"@type":"RetryInfo","retryDelay": "38s"}]}}])", 38s},
        {"", R"({"error":{"metadata":{"headers":{"X-RateLimit-Reset":"1767605520000"}}}})",
         119750ms},
    };
    for (const auto& c : cases)
        EXPECT_EQ(named_pause(503, {{"retry-after", c.header}}, c.body, clock).value_or(5s),
                  c.expected)
            << c.header << c.body;
}

TEST(RetryAfter, VendorsHaveHeadersOfTheirOwn) {
    const core::FakeClock clock("2026-01-05T09:30:00Z");
    const struct {
        net::Headers headers;
        std::optional<nanoseconds> pause;
    } cases[] = {
        {{}, {}},
        {{{"retry-after-ms", "1200"}}, 1200ms},
        {{{"x-ratelimit-reset", "45"}}, 45s},
        {{{"x-ratelimit-reset", "6m0s"}}, 6min},
        {{{"x-ratelimit-reset", "1767605460"}}, 60s},
        {{{"x-ratelimit-reset", "1767605460000"}, {"x-ratelimit-remaining", "0"}}, 60s},
        {{{"x-ratelimit-reset", "1767605460000"}, {"x-ratelimit-remaining", "7"}}, {}},
        {{{"x-ratelimit-reset", "soon"}}, {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(named_pause(429, c.headers, "", clock), c.pause) << &c - cases;
}

TEST(RetryAfter, MeansNothingWhereWaitingIsUseless) {
    const core::FakeClock clock;
    for (const int status : {501, 505, 599})
        EXPECT_EQ(named_pause(status, {{"retry-after", "7"}}, "", clock), std::nullopt);
}

}  // namespace
}  // namespace ravo::policy
