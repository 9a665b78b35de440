#include "app/free_channel.hpp"

#include <gmock/gmock.h>

#include "app/idle_probes.hpp"
#include "app/testing.hpp"

using namespace ravo;
using namespace ravo::app;
using namespace std::chrono_literals;
using settings::AppConfig, settings::ProviderConfig, settings::ProviderStatus;
using testing::ElementsAre;

namespace {

constexpr const char* kFast = "nvidia/nemotron-3.5-bolt";
constexpr const char* kSlow = "default";

// A clock that is ahead of the system's clock.
struct LaterClock : core::Clock {
    core::UtcTime utc() const override { return Clock::system().utc() + later; }
    core::SteadyTime steady() const override { return Clock::system().steady(); }
    std::chrono::hours later{0};
};

// Two of the free endpoints answer, one of them much faster than the other.
struct FreeChannel : testing::Test {
    FreeChannel() {
        answers(fast, 1'000'000);
        answers(slow, 1);
        edit([&](AppConfig& config) {
            config.providers = {program.store->free_routes().make_experimental_free_provider()};
            config.providers[0].model_name = kSlow;
            program.store->free_routes().apply_route(config.providers[0]);
            config.experimental_free_disclaimer_accepted = true;
            config.experimental_free_auto_rotate = true;
        });
    }
    static void answers(net::ScriptedUpstream& endpoint, int tokens) {
        endpoint.answers([tokens](const net::ScriptedUpstream::Request& request) {
            const auto model = core::parsed(request.body).at("model");
            if (model != kFast && model != kSlow) return net::Answer{.status = 404};
            return net::Answer{.body = R"({"choices":[{"message":{"content":"我在",)"
                                       R"("tool_calls":[{}]}}],"usage":{"completion_tokens":)" +
                                       std::to_string(tokens) + "}}",
                               .pause = 5ms};
        });
    }
    template <class Change>
    void edit(Change change) {
        program.store->edit_config(change).value();
    }
    ProviderConfig free() { return program.config()->providers.at(0); }
    void chat() {
        const auto answer =
            net::ask(program.port(), "POST", "/v1/chat/completions",
                     {{"content-type", "application/json"}}, R"({"model":"kotai","messages":[]})");
        EXPECT_EQ(answer.status(), 200);
    }

    net::ScriptedUpstream fast, slow;
    TestProgram program{
        {}, {{"RAVO_FREE_ENDPOINT_B", fast.url()}, {"RAVO_FREE_ENDPOINT_C", slow.url()}}};
    AppRuntime& runtime = *program.runtime;
};

}  // namespace

TEST_F(FreeChannel, OneModelIsTriedByItsName) {
    const auto probe = [&](const char* model) {
        return program.wait(probe_experimental_free_model(runtime, model));
    };
    EXPECT_EQ(failure_of(probe(" ")), "模型名不能为空");
    EXPECT_EQ(failure_of(probe(" gpt ")), "未知免费路由：gpt");
    EXPECT_FALSE(probe("openai").value().available);
    EXPECT_EQ(free().model_name, kSlow);
    EXPECT_EQ(free().status, ProviderStatus::Unknown);
    EXPECT_TRUE(free().last_checked_at);

    EXPECT_TRUE(probe(" DEFAULT ").value().available);
    EXPECT_EQ(free().status, ProviderStatus::Available);
    EXPECT_TRUE(probe(kFast).value().available);
    EXPECT_EQ(free().model_name, kFast);
    EXPECT_EQ(list_experimental_free_probe_cache(runtime).size(), 3u);
    EXPECT_EQ(list_experimental_free_candidates(runtime).size(), 11u);
}

TEST_F(FreeChannel, TheProviderMovesToTheBestOfAllOnlyWhenItMay) {
    const auto probe = [&] {
        return program.wait(probe_experimental_free_models(runtime)).value();
    };
    edit([](AppConfig& config) { config.experimental_free_auto_rotate = false; });
    EXPECT_EQ(probe().size(), 11u);
    EXPECT_EQ(free().model_name, kSlow);
    EXPECT_EQ(free().status, ProviderStatus::Available);

    edit([](AppConfig& config) { config.experimental_free_auto_rotate = true; });
    probe();
    EXPECT_EQ(free().model_name, kFast);
    for (auto* endpoint : {&fast, &slow}) endpoint->answers({{.status = 503}});
    probe();
    EXPECT_EQ(free().model_name, kFast);
    EXPECT_EQ(free().status, ProviderStatus::Unavailable);
    EXPECT_EQ(free().last_error, "免费实验通道暂无可用模型，请稍后重试");
}

TEST_F(FreeChannel, BringingItBackAsksForConsentAgain) {
    for (const bool deleted : {false, true}) {
        edit([](AppConfig& config) { config.experimental_free_disclaimer_accepted = true; });
        if (deleted) program.wait(delete_provider(runtime, "ravo-free")).value();
        const auto providers = program.wait(restore_experimental_free(runtime)).value();
        EXPECT_EQ(providers.at(0).id, "ravo-free");
        EXPECT_FALSE(providers.at(0).enabled);
        EXPECT_FALSE(program.config()->experimental_free_disclaimer_accepted);
        EXPECT_FALSE(program.config()->experimental_zen_dismissed);
    }
}

TEST_F(FreeChannel, RequestsFollowTheFastestRoute) {
    LaterClock clock;
    const auto pass = [&] { return program.wait(run_idle_cycle(runtime, clock)); };
    edit([](AppConfig& config) { config.providers[0].status = ProviderStatus::Unavailable; });
    ASSERT_TRUE(pass());
    EXPECT_EQ(free().status, ProviderStatus::Available);
    chat();
    EXPECT_EQ(core::parsed(fast.requests().back().body).at("model"), json::value(kFast));

    fast.answers({{.status = 503}});
    ASSERT_TRUE(pass());
    EXPECT_EQ(free().model_name, kFast) << "what was found counts for a while";
    clock.later = 6h;
    slow.answers([&](const net::ScriptedUpstream::Request&) {
        edit([](AppConfig& config) { config.failover_enabled = false; });
        return net::Answer{.body = R"({"choices":[{"message":{"content":"我在"}}]})"};
    });
    ASSERT_TRUE(pass());
    EXPECT_EQ(free().model_name, kSlow);
    EXPECT_FALSE(program.config()->failover_enabled) << "saved while the routes were asked";
    const std::size_t asked = slow.requests().size();
    chat();
    EXPECT_EQ(slow.requests().size(), asked + 1);
}

TEST_F(FreeChannel, AsksNoRouteUnlessTheUserWantsIt) {
    std::vector<std::int64_t> pauses;
    std::vector<std::size_t> asked;
    net::Gate end;
    const net::Sleep sleep = [&](std::chrono::nanoseconds time) -> net::Task<> {
        pauses.push_back(std::chrono::duration_cast<std::chrono::seconds>(time).count());
        asked.push_back(fast.requests().size());
        const auto set = [&](bool enabled, std::uint64_t interval) {
            edit([&](AppConfig& config) {
                config.experimental_free_idle_probe_enabled = enabled;
                config.experimental_free_idle_probe_interval_secs = interval;
            });
        };
        if (pauses.size() == 1) set(true, 60);
        if (pauses.size() == 3) set(false, std::numeric_limits<std::int64_t>::max());
        if (pauses.size() == 4) co_await end;
    };
    program.wait([](FreeChannel& test, const net::Sleep& sleep, auto& pauses) -> net::Task<bool> {
        const net::Job<> probing(probe_while_idle(test.runtime, core::Clock::system(), sleep));
        while (pauses.size() < 4) co_await net::sleep(1ms);
        co_return true;
    }(*this, sleep, pauses));
    EXPECT_THAT(pauses, ElementsAre(1800, 300, 300, 315'360'000));
    EXPECT_THAT(asked, ElementsAre(0, 0, 4, 4))
        << "three models, and the one that answers for tools";
}
