#include "gateway/find_gateway.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace std::chrono_literals;

namespace {

const std::string kOurs = R"({"active_model":null,"id":"ours","ok":false,"service":"RAVO"})";

class HealthTest : public testing::Test {
protected:
    HealthTest() { late.answers({{.body = kOurs}}); }

    std::optional<std::uint16_t> first(std::vector<std::uint16_t> ports) {
        return loops.run(
            [&] { return gateway::probe_first_reachable("ours", "127.0.0.1", ports); });
    }

    net::Loops loops{1};
    net::ScriptedUpstream early, late;
    net::ClosedPort closed;
};

}  // namespace

TEST_F(HealthTest, TheEarlierPortCountsAlsoWhenItAnswersLater) {
    early.answers({{.body = kOurs, .pause = 50ms}});
    EXPECT_EQ(first({closed.port(), early.port(), late.port()}), early.port());
    EXPECT_EQ(early.requests().at(0).path, "/health");
    for (const net::Answer& other :
         {net::Answer{.status = 503, .body = kOurs}, net::Answer{.body = R"({"ok":true})"},
          net::Answer{.body = "<html>"}, net::Answer{.body = R"({"service":"RAVO"})"},
          net::Answer{.body = R"({"id":"theirs","service":"RAVO"})"},
          net::Answer{.body = R"({"id":"ours","service":"other"})"}}) {
        early.answers({other});
        EXPECT_EQ(first({early.port(), late.port()}), late.port()) << other.body;
    }
    EXPECT_EQ(first({early.port(), closed.port()}), std::nullopt);
    EXPECT_EQ(first({}), std::nullopt);
}

TEST(GatewayId, StandsForTheDirectoryAndNotForThePathToIt) {
    const core::TempDir directory;
    const auto config = directory / "config";
    const std::string id = gateway::gateway_id(config);
    std::filesystem::create_directory(config);
    std::filesystem::create_directory_symlink(config, directory / "link");
    EXPECT_EQ(gateway::gateway_id(config), id) << "also before the first start";
    EXPECT_EQ(gateway::gateway_id(directory / "link/../link/"), id);
    EXPECT_EQ(gateway::gateway_id(std::filesystem::relative(config)), id);
    EXPECT_NE(gateway::gateway_id(directory.path()), id);
}

TEST_F(HealthTest, WaitsBetweenTheTries) {
    std::vector<std::chrono::nanoseconds> pauses;
    const auto wait = [&](int attempts) {
        return loops.run([&, attempts] {
            return gateway::wait_reachable("ours", "127.0.0.1", early.port(), attempts,
                                           [&](auto pause) -> net::Task<void> {
                                               pauses.push_back(pause);
                                               co_return;
                                           });
        });
    };
    early.answers({{.status = 500}, {.status = 500}, {.body = kOurs}});
    EXPECT_FALSE(wait(0));
    EXPECT_TRUE(early.requests().empty());
    EXPECT_FALSE(wait(1));
    EXPECT_TRUE(wait(8));
    EXPECT_EQ(pauses, (std::vector<std::chrono::nanoseconds>{500ms, 500ms}));
}
