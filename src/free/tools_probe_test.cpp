#include "free/tools_probe.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "net/loop.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace ravo::free_models;

TEST(ToolsProbe, MarksOnlyWhatIsKnownToCallNone) {
    constexpr auto kYes = ToolsVerdict::Supported, kNo = ToolsVerdict::Unsupported,
                   kUnknown = ToolsVerdict::Inconclusive;
    const struct {
        int status;
        const char* body;
        ToolsVerdict verdict;
    } cases[] = {
        {200, R"({"choices":[{"message":{"tool_calls":[{"function":{"name":"other"}}]}}]})", kYes},
        {200, R"({"choices":[{"message":{"content":"ok"}}]})", kNo},
        {200, R"({"choices":[{"message":{"tool_calls":[]}},{"message":{"tool_calls":[1]}}]})", kNo},
        {200, R"({"choices":[{"finish_reason":"length","message":{"content":""}}]})", kUnknown},
        {200, "", kUnknown},
        {400, "", kNo},
        {422, "TOOLS are not available", kNo},
        {500, "bad Function", kNo},
        {503, "overloaded", kUnknown},
    };
    for (const auto& c : cases) EXPECT_EQ(tools_verdict(c.status, c.body), c.verdict) << c.body;
}

TEST(ToolsProbe, OffersOneTool) {
    net::ScriptedUpstream upstream;
    net::Loops loops(1);
    const auto provider = settings::new_provider("a", "custom", upstream.url("/v1"), "", "m");
    upstream.answers({{.status = 400}, net::Answer::hang_up()});
    const auto probe = [&] { return loops.run([&] { return probe_tools_capability(provider); }); };
    EXPECT_EQ(probe(), ToolsVerdict::Unsupported);
    EXPECT_EQ(probe(), ToolsVerdict::Inconclusive);
    const auto asked = upstream.requests().at(0);
    EXPECT_EQ(asked.path, "/v1/chat/completions");
    EXPECT_FALSE(asked.headers.has("authorization"));
    const auto body = core::parsed(asked.body);
    EXPECT_EQ(body.at("model"), json::value("m"));
    EXPECT_EQ(body.at("tools").at(0).at("function").at("name"), json::value("ping_probe"));
}
