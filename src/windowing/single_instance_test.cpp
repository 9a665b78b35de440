#include "windowing/single_instance.hpp"

#include <gtest/gtest.h>

#include <atomic>

#include "core/testing.hpp"
#include "net/testing.hpp"

using namespace ravo;
using windowing::SingleInstance;
using Outcome = SingleInstance::Outcome;

TEST(SingleInstance, TheSecondStartShowsTheWindowOfTheFirst) {
    const core::TempDir config;
    const std::uint16_t port = net::free_port();
    std::atomic<int> shown = 0;
    std::atomic<bool> ending = false;
    {
        SingleInstance first(config.path(), port);
        ASSERT_EQ(first.outcome(), Outcome::Acquired);
        first.serve([&] {
            ++shown;
            return !ending;
        });
        for (int i = 1; i <= 3; ++i) {
            EXPECT_EQ(SingleInstance(config.path(), port).outcome(), Outcome::AlreadyRunning);
            EXPECT_EQ(shown, i);
        }
        ending = true;
        EXPECT_EQ(SingleInstance(config.path(), port).outcome(), Outcome::Acquired)
            << "no program ends because of one that ends itself";
    }
    EXPECT_EQ(SingleInstance(config.path(), port).outcome(), Outcome::Acquired);
}

TEST(SingleInstance, AStrangerOnThePortIsNoInstance) {
    const core::TempDir config;
    net::ScriptedUpstream stranger;
    stranger.answers({{.body = "hello"}});
    SingleInstance first(config.path(), stranger.port());
    ASSERT_EQ(first.outcome(), Outcome::Acquired);
    first.serve([] { return true; });
    const std::uint16_t free_again = net::free_port();
    for (const std::uint16_t port : {stranger.port(), free_again})
        EXPECT_EQ(SingleInstance(config.path(), port).outcome(), Outcome::AlreadyRunning);

    const auto too_long = config / std::string(120, 'a');
    std::filesystem::create_directory(too_long);
    EXPECT_EQ(SingleInstance(too_long, stranger.port()).outcome(), Outcome::PortBusy);
}
