#include "webui/wrong_logins.hpp"

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using ravo::webui::WrongLogins;

TEST(WrongLogins, WaitLongerEachTimeAndOnlyWhereTheyWereMade) {
    WrongLogins logins;
    ravo::core::SteadyTime now{1h};
    for (int i = 1; i < WrongLogins::kFree; ++i) logins.note("a", now);
    EXPECT_EQ(logins.rest("a", now), 0s);
    for (const auto wait : {1s, 2s, 4s, 8s, 16s, 32s, 64s, 64s}) {
        logins.note("a", now);
        EXPECT_EQ(logins.rest("a", now), wait);
        EXPECT_EQ(logins.rest("a", now + wait), 0s);
        EXPECT_EQ(logins.rest("b", now), 0s);
        now += wait;
    }
    now += 16min;
    logins.note("a", now);
    EXPECT_EQ(logins.rest("a", now), 0s) << "forgotten";
}

TEST(WrongLogins, RemembersTheLatestAddresses) {
    WrongLogins logins;
    const ravo::core::SteadyTime start{1h};
    const auto guess = [&](const std::string& address, ravo::core::SteadyTime at) {
        for (int i = 0; i < WrongLogins::kFree + 3; ++i) logins.note(address, at);
    };
    guess("first", start);
    guess("second", start + 1ms);
    for (std::size_t i = 1; i < WrongLogins::kMostAddresses; ++i)
        guess(std::to_string(i), start + 2ms);
    EXPECT_EQ(logins.rest("first", start), 0s);
    EXPECT_GT(logins.rest("second", start), 0s);
}
