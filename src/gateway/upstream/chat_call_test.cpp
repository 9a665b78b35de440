#include "gateway/upstream/chat_call.hpp"

#include <gmock/gmock.h>

#include "gateway/upstream/testing.hpp"

namespace ravo::gateway {
namespace {

using ChatCalls = OneUpstream;

// Messages need a limit, even if the client speaks another protocol and gives none.
TEST_F(ChatCalls, ALimitOfTheGatewayIsLoweredAsWell) {
    gateway.set(
        [](auto& config) { config.providers[0].protocol = settings::ProviderProtocol::Anthropic; });
    upstream.answers([](const net::ScriptedUpstream::Request& request) {
        if (request.path != "/v1/messages") return net::Answer{404, "what?"};
        return core::contains(request.body, R"("max_tokens":8192)")
                   ? net::Answer{200, R"({"content":[{"type":"text","text":"Hello"}]})"}
                   : net::Answer{400, "max_tokens: 32000 > 8192, which is the maximum"};
    });
    for (const std::size_t times : {3, 1}) {
        EXPECT_THAT(chat(R"({"messages":[]})"), testing::HasSubstr("Hello"));
        EXPECT_EQ(upstream.new_requests(), times);
    }
}

TEST_F(ChatCalls, ALimitOfTheGatewayFitsBesideTheConversation) {
    gateway.set(
        [](auto& config) { config.providers[0].protocol = settings::ProviderProtocol::Anthropic; });
    upstream.answers([](const net::ScriptedUpstream::Request& request) {
        if (request.path != "/v1/messages") return net::Answer{404, "what?"};
        return core::contains(request.body, R"("max_tokens":32000)")
                   ? net::Answer{400,
                                 "input length and `max_tokens` exceed context limit: "
                                 "20000 + 32000 > 40000"}
                   : net::Answer{200, R"({"content":[{"type":"text","text":"Hello"}]})"};
    });
    const std::string words(80'000, 'a');
    for (const std::size_t times : {3, 1}) {
        EXPECT_THAT(chat(R"({"messages":[{"role":"user","content":")" + words + "\"}]}"),
                    testing::HasSubstr("Hello"));
        EXPECT_EQ(upstream.new_requests(), times);
        const auto sent = core::parsed(upstream.requests().back().body);
        EXPECT_NEAR(double(core::as_count(core::find(&sent, "max_tokens")).value()), 19'400, 100);
    }
}

}  // namespace
}  // namespace ravo::gateway
