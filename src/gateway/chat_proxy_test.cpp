#include <gtest/gtest.h>

#include "core/toml.hpp"
#include "gateway/testing.hpp"

namespace ravo::gateway {
namespace {

using core::parsed;
using net::Answer;
using Waits = std::vector<std::int64_t>;

constexpr const char* kHello = R"({"model":"mine","messages":[{"role":"user","content":"hi"}]})";
constexpr const char* kAnswer =
    R"({"choices":[{"finish_reason":"stop","message":{"content":"Hello"}}],"model":"up",)"
    R"("usage":{"completion_tokens":2,"prompt_tokens":5}})";

class ChatProxy : public testing::Test {
protected:
    void SetUp() override {
        core::AppConfig config;
        config.providers = {provider_at("a", first.url("/v1")),
                            provider_at("b", second.url("/v1"))};
        config.active_provider_id = "a";
        gateway = std::make_unique<TestGateway>(config);
        first.answers({{200, kAnswer}});
        second.answers({{200, kAnswer}});
    }
    std::string chat(std::string_view body = kHello) {
        return gateway->post("/v1/chat/completions", body).body;
    }

    net::ScriptedUpstream first, second;
    std::unique_ptr<TestGateway> gateway;
};

TEST_F(ChatProxy, TheClientSeesTheModelItAskedFor) {
    const auto answer = parsed(chat());
    EXPECT_EQ(core::as_text(core::find(&answer, "model")), "mine");
    ASSERT_EQ(first.requests().size(), 1u);
    const auto sent = first.requests()[0];
    EXPECT_EQ(sent.path, "/v1/chat/completions");
    EXPECT_EQ(sent.headers.get("authorization"), "Bearer key-a");
    EXPECT_EQ(sent.body, R"({"messages":[{"content":"hi","role":"user"}],"model":"up-a"})");
}

TEST_F(ChatProxy, TheNextProviderTakesOver) {
    first.answers({{503, "busy"}});
    const auto answer = parsed(chat());
    EXPECT_EQ(core::as_text(core::find(&answer, "model")), "mine");
    EXPECT_EQ(second.requests().size(), 1u);
    EXPECT_TRUE(gateway->state->last_hit.copy()->failover);
    EXPECT_EQ(gateway->waits.taken(), Waits{});
}

}  // namespace
}  // namespace ravo::gateway
