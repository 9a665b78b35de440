#include "gateway/policy/traffic_stats.hpp"

#include <gmock/gmock.h>

#include <thread>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using namespace std::chrono;
using testing::Each;
using testing::ElementsAre;

class TrafficStatsTest : public testing::Test {
protected:
    void request(std::string client, std::string provider, bool success = true,
                 std::optional<std::uint64_t> latency = {}) {
        stats.record({std::move(client), std::move(provider), "m", "v1/x", latency, success});
    }
    TrafficStatsView view() const { return stats.snapshot(0); }
    // Returns the minutes of the last hour that had requests, as "place:success+failed".
    std::string minutes() const {
        std::string text;
        const auto buckets = view().hourly_buckets;
        for (std::size_t i = 0; i < buckets.size(); ++i)
            if (buckets[i].success + buckets[i].failed > 0)
                text += std::to_string(i) + ":" + std::to_string(buckets[i].success) + "+" +
                        std::to_string(buckets[i].failed) + " ";
        return text;
    }

    core::FakeClock clock{"2026-01-05T09:30:00Z"};
    GatewayStatsCollector stats{clock};
};

TEST_F(TrafficStatsTest, AddsUpRequestsTokensAndTimes) {
    request("a", "p", false, 100);
    request("a", "p", true, 151);
    request("a", "p");
    stats.record_tokens_attributed({10, 5}, "a", "p");
    const auto total = view();
    EXPECT_EQ(total.avg_latency_ms, 125u);
    EXPECT_FLOAT_EQ(total.fail_rate_percent, 100 / 3.f);
    EXPECT_EQ(total.today_output_tokens, 5u);
    EXPECT_EQ(total.recent_clients.at(0).failed_count, 1u);
    EXPECT_EQ(total.recent_channels.at(0).input_tokens, 10u);
}

TEST_F(TrafficStatsTest, ReadsWhatAGatewayOfAnotherVersionTells) {
    const std::string text = core::write_json(stats.snapshot(2));
    const auto old = core::read_json<TrafficStatsView>(
        text.substr(0, text.find(",\"active_requests\"")) + ",\"more\":1}");
    ASSERT_TRUE(old) << old.error().message;
    EXPECT_EQ(old->active_requests, 0u);
}

TEST_F(TrafficStatsTest, CountsFromNoTimeToCome) {
    EXPECT_NE(view().today_since, std::nullopt);
    clock.advance(-1min);  // the user puts the clock back
    EXPECT_EQ(view().today_since, std::nullopt);
}

TEST_F(TrafficStatsTest, ShowsTheLastSixtyMinutes) {
    EXPECT_EQ(view().hourly_buckets.size(), 60u);
    EXPECT_EQ(view().fail_rate_percent, 0);
    request("a", "p");
    clock.advance(59min);
    request("a", "p", false);
    EXPECT_EQ(minutes(), "0:1+0 59:0+1 ");
    clock.advance(1min);
    EXPECT_EQ(minutes(), "58:0+1 ");
    request("a", "p");  // takes the place of the first one
    EXPECT_EQ(minutes(), "58:0+1 59:1+0 ");
    clock.advance(24h);
    EXPECT_EQ(minutes(), "");
}

TEST_F(TrafficStatsTest, StartsTodayAtLocalMidnight) {
    const auto today = [&] {
        const auto v = view();
        return std::vector{v.today_requests, v.today_input_tokens, v.today_output_tokens};
    };
    const auto day = core::local_day(clock.utc());
    while (core::local_day(clock.utc() + 1min) == day) clock.advance(1min);
    request("a", "p");
    stats.record_tokens_attributed({10, 5}, "a", "p");
    EXPECT_THAT(today(), ElementsAre(1, 10, 5));
    EXPECT_NE(view().today_since, std::nullopt);
    clock.advance(1min);
    EXPECT_THAT(today(), Each(0));
    EXPECT_EQ(view().today_since, std::nullopt);
    stats.record_tokens_attributed({1, 0}, "a", "p");
    EXPECT_THAT(today(), ElementsAre(0, 1, 0));
    EXPECT_EQ(view().total_input_tokens, 11u);
}

TEST_F(TrafficStatsTest, TodayFollowsAMachineThatTravels) {
    setenv("TZ", "west12", 1);
    request("a", "p");  // on the evening of the 4th
    EXPECT_EQ(view().today_requests, 1u);
    setenv("TZ", "east-12", 1);  // on the evening of the 5th
    EXPECT_EQ(view().today_requests, 0u);
    unsetenv("TZ");
}

TEST_F(TrafficStatsTest, KeepsTheLatestClientsAndChannels) {
    request("first", "first");
    for (int i = 0; i < 40; ++i) {
        clock.advance(1s);
        request("client" + std::to_string(i), "channel" + std::to_string(i));
        if (i % 10 == 0) request("first", "first");
    }
    const auto v = view();
    EXPECT_EQ(v.active_clients, 32u);
    ASSERT_EQ(v.recent_clients.size(), 8u);
    EXPECT_EQ(v.recent_clients[0].label, "client39");
    EXPECT_EQ(v.recent_clients[7].label, "client32");
    ASSERT_EQ(v.recent_channels.size(), 12u);
    EXPECT_EQ(v.recent_channels[0].provider_name, "first");
    EXPECT_EQ(v.recent_channels[0].request_count, 5u);
}

TEST_F(TrafficStatsTest, TellsProvidersOfOneNameApart) {
    stats.record({"a", "House", "m", "v1/x", {}, true, "1"});
    stats.record({"a", "House", "m", "v1/x", {}, false, "2"});
    stats.record_tokens_attributed({3, 2}, "a", "House", "1");
    const auto channels = view().recent_channels;
    ASSERT_EQ(channels.size(), 2u);
    EXPECT_EQ(channels[0].provider_id + channels[0].provider_name, "1House");
    EXPECT_EQ(channels[0].failed_count, 0u);
    EXPECT_EQ(channels[0].input_tokens, 3u);
    EXPECT_EQ(channels[1].failed_count, 1u);
}

TEST_F(TrafficStatsTest, CreditsTokensToWhomItKnows) {
    request("a", " ");
    stats.record_tokens_attributed({0, 0}, "a", "new");
    stats.record_tokens_attributed({3, 2}, "stranger", "new");
    stats.record_tokens_attributed({1, 1}, "", "");
    const auto v = view();
    EXPECT_EQ(v.total_input_tokens, 4u);
    ASSERT_EQ(v.recent_clients.size(), 1u);
    EXPECT_EQ(v.recent_clients[0].provider_name, " ");
    EXPECT_EQ(v.recent_clients[0].input_tokens, 0u);
    ASSERT_EQ(v.recent_channels.size(), 2u);
    EXPECT_EQ(v.recent_channels[0].provider_name, "未知通道");
    EXPECT_EQ(v.recent_channels[1].provider_name, "new");
    EXPECT_EQ(v.recent_channels[1].input_tokens, 3u);
    EXPECT_EQ(v.recent_channels[1].request_count, 0u);
    EXPECT_EQ(v.recent_channels[1].last_model, "");
}

TEST_F(TrafficStatsTest, LosesNothingBetweenThreads) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 500; ++i) {
                request("client" + std::to_string(t), "p");
                stats.record_tokens_attributed({2, 1}, "", "p");
                if (i % 100 == 0) view();
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(view().total_requests, 2000u);
    EXPECT_EQ(view().recent_channels[0].output_tokens, 2000u);
}

TEST(ClientLabel, IsTheFirstWord) {
    const std::string long_word(60, 'x');
    const struct {
        std::string user_agent, label;
    } cases[] = {
        {" codex/1.2 (Linux)", "codex/1.2"},
        {"a\tb", "a"},
        {" \t", "本地客户端"},
        {long_word.substr(0, 48), long_word.substr(0, 48)},
        {long_word, long_word.substr(0, 48) + "…"},
    };
    for (const auto& c : cases) EXPECT_EQ(client_name(c.user_agent), c.label);
}

}  // namespace
}  // namespace ravo::policy
