#include "free/connectivity_probe.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "net/loop.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace ravo::free_models;
using namespace std::chrono_literals;
using settings::ProviderProtocol;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr const char* kChatAnswer = R"({"choices":[{"message":{"content":" 我在 "}}]})";

TEST(ConnectivityReport, TellsWhatTheAnswerHolds) {
    const std::string chat = R"({"choices":[{"message":{"content":)";
    const struct {
        std::string body;
        ProviderProtocol protocol;
        std::uint64_t latency_ms;
        const char* report;
    } cases[] = {
        {kChatAnswer, ProviderProtocol::OpenAi, 500,
         R"({"ok":true,"reply":"我在","latencyMs":500,"tokensPerSec":2.0,"completionTokens":1,)"
         R"("estimated":true,"error":null})"},
        {chat + R"([{"text":"我"},{"text":"在"}]}}],"usage":{"completion_tokens":12}})",
         ProviderProtocol::OpenAi, 0,
         R"({"ok":true,"reply":"我在","latencyMs":0,"tokensPerSec":0.0,"completionTokens":12,)"
         R"("estimated":false,"error":null})"},
        {R"({"content":[{"type":"text","text":"123456789"}],"usage":{"output_tokens":0}})",
         ProviderProtocol::Anthropic, 1500,
         R"({"ok":true,"reply":"123456789","latencyMs":1500,"tokensPerSec":2.0,)"
         R"("completionTokens":3,"estimated":true,"error":null})"},
        // A model that used all its tokens for thinking works, too.
        {chat + R"(null,"reasoning_content":"The user"}}],"usage":{"completion_tokens":64}})",
         ProviderProtocol::OpenAi, 1000,
         R"({"ok":true,"reply":"The user","latencyMs":1000,"tokensPerSec":64.0,)"
         R"("completionTokens":64,"estimated":false,"error":null})"},
        {R"({"choices":[{"finish_reason":"length","message":{"content":""}}],)"
         R"("usage":{"completion_tokens":64}})",
         ProviderProtocol::OpenAi, 1000,
         R"({"ok":true,"reply":null,"latencyMs":1000,"tokensPerSec":64.0,)"
         R"("completionTokens":64,"estimated":false,"error":null})"},
        {R"({"content":[{"type":"thinking","thinking":"The"}],"stop_reason":"max_tokens"})",
         ProviderProtocol::Anthropic, 1000,
         R"({"ok":true,"reply":null,"latencyMs":1000,"tokensPerSec":0.0,)"
         R"("completionTokens":0,"estimated":true,"error":null})"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(core::write_json(report_from_body(c.body, c.protocol, c.latency_ms)), c.report);

    for (const std::string& body : {chat + "null}}]}", chat + R"("\n\t"}}]})",
                                    std::string(R"({"choices":[]})"), std::string("[]")})
        EXPECT_EQ(core::write_json(report_from_body(body, ProviderProtocol::OpenAi, 7)),
                  R"({"ok":false,"reply":null,"latencyMs":7,"tokensPerSec":0.0,)"
                  R"("completionTokens":0,"estimated":false,)"
                  R"("error":"上游返回 2xx，但没有可读的回复内容"})")
            << body;
}

struct ConnectivityProbe : testing::Test {
    settings::ProviderConfig provider_at(const std::string& url) {
        auto provider = settings::new_provider("main", "custom", url, "sk-secret-1", "m");
        provider.id = "p1";
        return provider;
    }
    ProviderTestOutcome test(const settings::ProviderConfig& provider) {
        return loops.run([&] { return test_provider(provider, routes, clock); });
    }

    core::LogCapture log;
    core::FakeClock clock;
    net::ScriptedUpstream upstream;
    net::ClosedPort closed;
    settings::FreeRoutes routes{{{"RAVO_FREE_ENDPOINT_A", upstream.url()}}};
    net::Loops loops{1};
};

TEST_F(ConnectivityProbe, AsksInTheProvidersOwnWay) {
    upstream.answers([&](const net::ScriptedUpstream::Request&) {
        clock.advance(250ms);
        return net::Answer{.body = kChatAnswer};
    });
    auto provider = provider_at(upstream.url("/v1"));
    const auto outcome = test(provider);
    EXPECT_EQ(outcome.status, settings::ProviderStatus::Available);
    EXPECT_EQ(outcome.report.latency_ms, 250u);
    provider.api_key = "  ";
    test(provider);

    provider.protocol = ProviderProtocol::Anthropic;
    provider.api_key = "";
    provider.base_url = upstream.url();
    upstream.answers({{.body = R"({"content":[{"type":"text","text":"我在"}]})"}});
    EXPECT_EQ(test(provider).report.reply, "我在");

    // For the free provider, the route of its model counts, and not the stored address.
    auto free = routes.make_experimental_free_provider();
    free.base_url = "http://old.invalid";
    upstream.answers({{.body = kChatAnswer}});
    EXPECT_TRUE(test(free).report.ok);

    const auto asked = upstream.requests();
    ASSERT_EQ(asked.size(), 4u);
    EXPECT_EQ(asked[0].path, "/v1/chat/completions");
    EXPECT_EQ(asked[0].headers.get("authorization"), "Bearer sk-secret-1");
    EXPECT_EQ(asked[0].body,
              R"({"messages":[{"role":"user","content":"直接回复我在"}],"max_tokens":64,)"
              R"("stream":false,"model":"m"})");
    EXPECT_FALSE(asked[1].headers.has("authorization"));
    EXPECT_EQ(asked[2].path, "/v1/messages");
    EXPECT_TRUE(asked[2].headers.has("x-api-key"));
    EXPECT_EQ(asked[2].headers.get("anthropic-version"), "2023-06-01");
    EXPECT_FALSE(asked[2].headers.has("authorization"));
    EXPECT_EQ(asked[2].body,
              R"({"messages":[{"role":"user","content":"直接回复我在"}],"max_tokens":64,)"
              R"("model":"m"})");
    EXPECT_EQ(asked[3].path, "/api/gateway/chat/completions");
    EXPECT_THAT(asked[3].body, HasSubstr(R"("model":"kilo-auto/free")"));
}

TEST_F(ConnectivityProbe, WritesTheLimitAsTheModelWantsIt) {
    upstream.answers([&](const net::ScriptedUpstream::Request& request) {
        clock.advance(250ms);
        if (request.body.find("max_tokens") == std::string::npos)
            return net::Answer{.body = kChatAnswer};
        return net::Answer{.status = 400,
                           .body =
                               "Unsupported parameter: 'max_tokens' is not supported with this "
                               "model. Use 'max_completion_tokens' instead."};
    });
    const auto report = test(provider_at(upstream.url("/v1"))).report;
    EXPECT_EQ(report.reply, "我在");
    EXPECT_EQ(report.latency_ms, 250u) << "the refusal is not the model's time";
    EXPECT_THAT(upstream.requests().at(1).body, HasSubstr(R"("max_completion_tokens":64)"));

    upstream.answers({{.status = 400, .body = "max_completion_tokens is too small"}});
    EXPECT_FALSE(test(provider_at(upstream.url("/v1"))).report.ok);
    EXPECT_EQ(upstream.requests().size(), 4u) << "a second refusal is the answer";
}

TEST_F(ConnectivityProbe, ReadsAnAnswerThatIsStreamedUnasked) {
    upstream.answers({net::Answer::events(
        {"data: {\"choices\":[{\"delta\":{\"content\":\"我\"}}]}\n\n",
         "data: {\"choices\":[{\"delta\":{\"content\":\"在\"}}]}\n\n", "data: [DONE]\n\n"})});
    EXPECT_EQ(test(provider_at(upstream.url("/v1"))).report.reply, "我在");
}

TEST_F(ConnectivityProbe, ExplainsWhatWentWrong) {
    const std::string port_closed = "http://127.0.0.1:" + std::to_string(closed.port());
    const struct {
        std::string url;
        net::Answer answer;
        const char* error;
    } cases[] = {
        {port_closed, {}, "无法连接上游服务器"},
        {upstream.url(), net::Answer::hang_up(), "网络请求失败："},
        // The upstream has answered, so the error must not blame the connection.
        {upstream.url(), {.body = "{", .end = net::Answer::End::Cut}, "响应不是合法 JSON："},
        {upstream.url(),
         {.body = R"({"error":{"message":"sk-secret-1 has no money"}})"},
         "上游返回 2xx，但内容是错误：sk-s****et-1 has no money"},
        {upstream.url(), {.status = 429}, "请求过于频繁 (429)"},
        {upstream.url(),
         {.status = 418, .body = "no such key: sk-secret-1"},
         "上游返回 HTTP 418：no such key: sk-s****et-1"},
    };
    for (const auto& c : cases) {
        upstream.answers({c.answer});
        const auto outcome = test(provider_at(c.url));
        EXPECT_EQ(outcome.status, settings::ProviderStatus::Unavailable);
        EXPECT_THAT(outcome.report.error.value_or(""), StartsWith(c.error));
    }
    upstream.answers({{.status = 429, .body = R"({"error":{"message":"no money left"}})"}});
    EXPECT_EQ(test(provider_at(upstream.url())).report.reply, "no money left");
    EXPECT_TRUE(log.has("probe_openai failed provider=main status=429"));
    EXPECT_TRUE(log.has("provider test failed provider=p1 error=请求过于频繁 (429)"));
    EXPECT_FALSE(log.has("sk-secret-1"));
}

TEST_F(ConnectivityProbe, KnowsAnUpstreamThatOnlySpeaksChat) {
    auto provider = provider_at(upstream.url());
    provider.protocol = ProviderProtocol::Anthropic;
    upstream.answers({{.status = 404}, {.body = kChatAnswer}, {.status = 404}});
    EXPECT_THAT(*test(provider).report.error, HasSubstr("请将协议改为 OpenAI Compatible"));
    EXPECT_EQ(upstream.requests().at(1).headers.get("authorization"), "Bearer sk-secret-1");
    EXPECT_THAT(*test(provider).report.error, StartsWith("接口不存在 (404)"));
    EXPECT_TRUE(log.has("probe_anthropic failed"));
    EXPECT_TRUE(log.has("probe_openai failed"));
}

}  // namespace
