// A client's request to one scripted upstream, without the gateway's listener.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "gateway/policy/error_hint.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/request/testing.hpp"
#include "gateway/upstream/chat_body.hpp"
#include "gateway/upstream/complete_chat.hpp"
#include "net/testing.hpp"

namespace ravo::gateway {

// The only provider is "a", and its model says "Hello".
class OneUpstream : public testing::Test {
protected:
    OneUpstream() { upstream.answers({{200, kAnswer}}); }

    // Sends a request of a client that speaks Chat Completions. Returns the upstream's answer, or
    // what its refusal means and says, such as "Terminal(BadRequest): HTTP 400 what?".
    std::string chat(std::string_view body) {
        ProxyRequest request{.state = gateway.state,
                             .config = gateway.state.config(),
                             .protocol = protocol::ClientProtocol::Chat,
                             .method = "POST",
                             .path = "v1/chat/completions",
                             .query = "",
                             .headers = {},
                             .body = protocol::RequestBody(std::string(body)),
                             .client = {},
                             .request_id = "-"};
        prepare(request);
        const Attempt attempt =
            upstream_attempts(request.route, *request.config, gateway.store->free_routes()).at(0);
        static constexpr CallTexts kTexts{"test", "sending", "no answer", "refused"};
        ChatQuestion question{
            kTexts, policy::chat_target(attempt.provider, request.path),
            [&](const protocol::Dialect& dialect) {
                return ChatBody{finish_chat_body(request, attempt.provider, request.body, dialect),
                                request.declares_tools};
            }};
        return loops_.run([&]() -> net::Task<std::string> {
            auto asked = co_await complete_chat(request, attempt, std::move(question));
            if (const auto& failure = asked.failure)
                co_return policy::describe(policy::classify(*failure)) + ": " +
                    policy::in_full(*failure);
            const auto text = co_await net::read_all(*asked.response.body);
            co_return text.value();
        });
    }

    net::ScriptedUpstream upstream;
    TestState gateway{[&] {
        settings::AppConfig config;
        config.providers = {provider_at("a", upstream.url())};
        return config;
    }()};

private:
    net::Loops loops_{1};
};

}  // namespace ravo::gateway
