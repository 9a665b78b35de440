#include "free/free_models.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "net/loop.hpp"
#include "net/testing.hpp"
#include "settings/probe_cache.hpp"

using namespace ravo;
using namespace ravo::free_models;
using namespace std::chrono_literals;
using settings::FreeModelProbe;
using testing::ElementsAre, testing::Each, testing::IsEmpty;

namespace {

// Answers like a model that calls the tools that it may use.
net::Answer answer_with_tools(const net::ScriptedUpstream::Request& request) {
    const bool offered = core::parsed(request.body).as_object().contains("tools");
    return {.body = offered ? R"({"choices":[{"message":{"tool_calls":[{}]}}]})"
                            : R"({"choices":[{"message":{"content":"我在"}}]})"};
}

// Returns "model category" for each probe, with " (cache)" behind stored results.
std::vector<std::string> texts(const std::vector<FreeModelProbe>& probes) {
    std::vector<std::string> texts;
    for (const auto& probe : probes)
        texts.push_back(probe.name + " " + std::string(core::spelling(probe.category.value())) +
                        (probe.source == settings::ProbeSource::Cache ? " (cache)" : ""));
    return texts;
}

struct FreeModels : testing::Test {
    FreeModels() {
        a.answers(answer_with_tools);
        b.answers({{.status = 429}});
        c.answers({{.body = R"({"choices":[{"message":{"content":"no tools here"}}]})"}});
        d.answers({{.status = 403}});
    }
    std::vector<FreeModelProbe> test(TestPlan plan) {
        return loops.run([&] { return test_free_models(routes, home.path(), plan, clock); });
    }

    const core::TempDir home{core::memory_folder()};
    core::FakeClock clock;
    net::ScriptedUpstream a, b, c, d;
    const net::ClosedPort e;
    const settings::FreeRoutes routes{
        {{"RAVO_FREE_ENDPOINT_A", a.url()},
         {"RAVO_FREE_ENDPOINT_B", b.url()},
         {"RAVO_FREE_ENDPOINT_C", c.url()},
         {"RAVO_FREE_ENDPOINT_D", d.url()},
         {"RAVO_FREE_ENDPOINT_E", "http://127.0.0.1:" + std::to_string(e.port())}}};
    net::Loops loops{1};
};

}  // namespace

TEST_F(FreeModels, AreJudgedInTheOrderOfTheirRoutes) {
    const auto judged = texts(test({.force = true}));
    EXPECT_THAT(
        judged,
        ElementsAre("kilo-auto/free ok", "baidu/ernie-5.5-flash-preview:free ok",
                    "nvidia/nemotron-3-ultra-550b-a55b:free ok",
                    "nvidia/nemotron-3-nano-omni-30b-a3b-reasoning:free ok",
                    "nvidia/nemotron-3.5-bolt transient", "nvidia/nemotron-3-ultra-550b transient",
                    "nvidia/muse-glimmer-30b transient", "default chat_only", "auto/free reject",
                    "openai-fast transient", "openai transient"));

    const std::size_t asked = a.requests().size();
    clock.advance(5min);
    auto known = judged;
    for (auto& text : known) text += " (cache)";
    EXPECT_EQ(texts(test({})), known);
    EXPECT_EQ(a.requests().size(), asked);
    EXPECT_THAT(texts(test({.model = " DEFAULT ", .force = true})),
                ElementsAre("default chat_only"));
    EXPECT_THAT(test({.model = "gpt", .force = true}), IsEmpty());

    b.answers(answer_with_tools);
    clock.advance(6min);
    EXPECT_EQ(texts(test({}))[4], "nvidia/nemotron-3.5-bolt ok")
        << "what may pass is soon asked again";
    EXPECT_EQ(a.requests().size(), asked);
}

TEST_F(FreeModels, WhatIsKnownFillsInWhenTheBudgetIsSpent) {
    ASSERT_EQ(test({.model = "default", .force = true}).size(), 1u);
    for (auto* endpoint : {&a, &b, &c, &d}) endpoint->answers({net::Answer::silence()});
    const std::size_t before = c.requests().size();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(texts(test({.budget = 500ms, .force = true})),
                ElementsAre("default chat_only (cache)"));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    EXPECT_EQ(a.requests().size(), 4u) << "four at a time";
    EXPECT_EQ(b.requests().size() + c.requests().size() + d.requests().size(), before);
    EXPECT_TRUE(net::eventually(
        [&] { return std::ranges::all_of(a.requests(), &net::ScriptedUpstream::Request::left); }));
}

TEST_F(FreeModels, AnEndpointWithoutAddressIsNotAsked) {
    const core::LogCapture log;
    const settings::FreeRoutes unset({});
    const auto probes = loops.run([&] { return test_free_models(unset, home.path(), {}, clock); });
    EXPECT_EQ(probes.size(), 11u);
    for (const auto& probe : probes) EXPECT_EQ(probe.category, settings::ProbeCategory::Reject);
    EXPECT_TRUE(log.has(std::string(settings::kNoFreeAddress)));
}
