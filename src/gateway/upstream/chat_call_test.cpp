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

}  // namespace
}  // namespace ravo::gateway
