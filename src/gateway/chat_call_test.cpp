#include "gateway/upstream/chat_call.hpp"

#include <gmock/gmock.h>

#include "gateway/testing.hpp"

namespace ravo::gateway {
namespace {

using core::find;
using core::parsed;
using net::Answer;
using settings::ProviderProtocol;
using testing::HasSubstr;
using testing::Not;
using Request = net::ScriptedUpstream::Request;

// Clients of all three protocols send the same conversation, which contains a call of a tool.
struct Question {
    const char *path, *body;
};
constexpr Question kQuestions[] = {
    {"/v1/chat/completions",
     R"({"max_tokens":9,"messages":[{"role":"user","content":"go"},{"role":"assistant",
         "reasoning_content":"hm","tool_calls":[{"id":"c","type":"function",
         "function":{"name":"f","arguments":"{}"}}]},
         {"role":"tool","tool_call_id":"c","content":"x"}]})"},
    {"/v1/messages",
     R"({"max_tokens":9,"messages":[{"role":"user","content":"go"},{"role":"assistant","content":[
         {"type":"thinking","thinking":"hm","signature":""},{"type":"tool_use","id":"c","name":"f",
         "input":{}}]},{"role":"user","content":[{"type":"tool_result","tool_use_id":"c",
         "content":"x"}]}]})"},
    {"/v1/responses",
     R"({"max_output_tokens":9,"input":[{"role":"user","content":"go"},{"type":"reasoning",
         "summary":[{"type":"summary_text","text":"hm"}]},{"type":"function_call","call_id":"c",
         "name":"f","arguments":"{}"},{"type":"function_call_output","call_id":"c","output":"x"}]})"},
};

class ChatCalls : public TwoProviders {
protected:
    std::string ask(const Question& client) { return gateway.post(client.path, client.body).body; }
    // Makes the gateway forget its dialects, by changing the settings.
    void forget() {
        gateway.set([this](auto& config) { config.log_retention_days = ++edits_; });
    }

private:
    int edits_ = 10;
};

TEST_F(ChatCalls, ARefusedMemberIsWrittenOtherwiseAndRemembered) {
    const auto refuse_limit = [](const Request& request) {
        return core::contains(request.body, R"("max_tokens")")
                   ? Answer{400, R"({"error":{"message":"Use 'max_completion_tokens' instead."}})"}
                   : Answer{200, kAnswer};
    };
    const auto want_thoughts = [](const Request& request) {
        return core::contains(request.body, R"("reasoning_content":"hm")")
                   ? Answer{200, kAnswer}
                   : Answer{400, "reasoning_content is missing in message 1"};
    };
    for (const auto& client : kQuestions) {
        const core::LogCapture log;
        forget();
        first.answers(refuse_limit);
        for (const auto& times : {Asked(2, 0), Asked(1, 0)}) {
            EXPECT_THAT(ask(client), HasSubstr("Hello")) << client.path;
            EXPECT_EQ(asked(), times) << client.path;
            EXPECT_THAT(first.requests().back().body, HasSubstr(R"("max_completion_tokens":9)"));
        }
        first.answers(want_thoughts);
        EXPECT_THAT(ask(client), HasSubstr("Hello")) << client.path;
        asked();
        EXPECT_THAT(ask(client), HasSubstr("Hello")) << client.path;
        EXPECT_EQ(asked(), Asked(1, 0)) << client.path;
        EXPECT_FALSE(log.has("inbound request failed"));
    }
}

TEST_F(ChatCalls, AnUpstreamMayHaveSeveralWishes) {
    first.answers([](const Request& request) {
        const auto has = [&](std::string_view text) { return core::contains(request.body, text); };
        if (has("temperature")) return Answer{400, "temperature is not supported"};
        if (has(R"("max_tokens":9000)")) return Answer{400, "max_tokens must be <= 8000"};
        return has("Be brief") ? Answer{200, kAnswer} : Answer{400, "what?"};
    });
    const Question client{"/v1/chat/completions",
                          R"({"max_tokens":9000,"temperature":0,"messages":[{"role":"system",
                            "content":"Be brief"}]})"};
    for (const auto& times : {Asked(3, 0), Asked(1, 0)}) {
        EXPECT_THAT(ask(client), HasSubstr("Hello"));
        EXPECT_EQ(asked(), times);
    }
}

// A wrong value in one client's request must not change the requests of others.
TEST_F(ChatCalls, ARefusedValueIsLeftOutOfOneRequestOnly) {
    const Question bad{"/v1/chat/completions",
                       R"({"temperature":1.5,"max_tokens":20,"messages":[]})"};
    const Question good{"/v1/chat/completions",
                        R"({"temperature":0.5,"max_tokens":20,"messages":[]})"};
    for (const auto& refusal :
         {Answer{400, "temperature must be at most 1"}, Answer{500, "temperature is not supported"},
          Answer{400, "max_tokens and input exceed the context length"}}) {
        first.answers([n = std::make_shared<int>(), refusal](const Request&) {
            return ++*n == 1 ? refusal : Answer{200, kAnswer};
        });
        EXPECT_THAT(ask(bad), HasSubstr("Hello"));
        EXPECT_EQ(asked(), Asked(2, 0)) << refusal.body;
        EXPECT_THAT(ask(good), HasSubstr("Hello"));
        EXPECT_THAT(first.requests().back().body, HasSubstr(R"("max_tokens":20)"));
        EXPECT_THAT(first.requests().back().body, HasSubstr(R"("temperature":0.5)"));
        asked();
    }
}

TEST_F(ChatCalls, WhatAnOldAddressWantedIsNotTrueOfTheNewOne) {
    first.answers([&](const Request& request) {
        if (core::contains(request.body, R"("max_tokens")"))
            return Answer{400, "Use 'max_completion_tokens' instead."};
        gateway.set([&](auto& config) { config.providers[0].base_url = second.url(); });
        gateway.state->config();  // as if another request came in
        return Answer{200, kAnswer};
    });
    for (const auto& times : {Asked(2, 0), Asked(0, 1)}) {
        EXPECT_THAT(ask(kQuestions[0]), HasSubstr("Hello"));
        EXPECT_EQ(asked(), times);
    }
    EXPECT_THAT(second.requests().back().body, HasSubstr(R"("max_tokens":9)"));
}

TEST_F(ChatCalls, LittleMoneyLimitsOneAnswerOnly) {
    first.answers([n = std::make_shared<int>()](const Request&) {
        return ++*n == 1 ? Answer{402,
                                  "Requires more credits, or fewer max_tokens. You requested "
                                  "up to 9000 tokens, but can only afford 2345"}
                         : Answer{200, kAnswer};
    });
    const Question client{"/v1/chat/completions", R"({"max_tokens":9000,"messages":[]})"};
    for (const char* limit : {R"("max_tokens":2345)", R"("max_tokens":9000)"}) {
        EXPECT_THAT(ask(client), HasSubstr("Hello"));
        EXPECT_THAT(first.requests().back().body, HasSubstr(limit));
    }
}

// The model answers with text instead of a tool call, and is asked again.
TEST_F(ChatCalls, ARefusedValueIsForgottenAlsoWhenTheModelIsAskedTwice) {
    const std::string tools = R"("tools":[{"type":"function","function":{"name":"f"}}],)";
    gateway.set([](auto& config) { config.providers[0].tool_text_retry_enabled = true; });
    first.answers([n = std::make_shared<int>()](const Request&) {
        ++*n;
        if (*n == 1) return Answer{400, "temperature must be at most 1"};
        if (*n == 3) return Answer{400, "Use 'max_completion_tokens' instead of 'max_tokens'"};
        return Answer{200, kAnswer};
    });
    const std::string path = "/v1/chat/completions";
    gateway.post(path, "{" + tools + R"("temperature":1.5,"max_tokens":20,"messages":[]})");
    EXPECT_EQ(asked(), Asked(4, 0));
    gateway.post(path, R"({"temperature":0.5,"max_tokens":20,"messages":[]})");
    EXPECT_THAT(first.requests().back().body, HasSubstr(R"("max_completion_tokens":20)"));
    EXPECT_THAT(first.requests().back().body, HasSubstr(R"("temperature":0.5)"));
}

TEST_F(ChatCalls, RewritesARequestFourTimesAtMost) {
    first.answers([](const Request& request) {
        for (const char* member : {"temperature", "top_p", "verbosity", "service_tier",
                                   "reasoning_effort", "prompt_cache_key"})
            if (core::contains(request.body, member))
                return Answer{400, std::string(member) + " is not supported"};
        return Answer{200, kAnswer};
    });
    const Question client{"/v1/chat/completions",
                          R"({"temperature":1,"top_p":1,"verbosity":"low","service_tier":"auto",
                            "reasoning_effort":"low","prompt_cache_key":"a","messages":[]})"};
    EXPECT_THAT(ask(client), HasSubstr("上游拒绝了这次请求"));
    EXPECT_EQ(asked(), Asked(5, 0));
}

TEST_F(ChatCalls, TheSameRefusalAgainIsTheAnswerAndTeachesNothing) {
    const std::string refusal = "neither max_completion_tokens nor reasoning_content will do";
    first.answers({{400, refusal}});
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(ask(kQuestions[1]), HasSubstr("上游拒绝了这次请求"));
        EXPECT_EQ(asked(), Asked(2, 0));
        const auto requests = first.requests();
        EXPECT_THAT(requests[requests.size() - 2].body, HasSubstr("[thinking]"));
    }
    // Either nothing in the request can be changed, or the refusal is not about the request's form.
    gateway.set([](auto& config) { config.failover_enabled = false; });
    for (const auto& answer : {Answer{400, "what?"}, Answer{401, refusal},
                               Answer{400, "context length: leave out reasoning_content"}}) {
        first.answers({answer});
        ask(kQuestions[1]);
        EXPECT_EQ(asked(), Asked(1, 0)) << answer.status;
    }
}

// The model can read the whole conversation, but then has no room for the longest answer.
TEST_F(ChatCalls, AnAnswerThatDoesNotFitIsAskedForOnce) {
    first.answers([](const Request& request) {
        return core::contains(request.body, R"("max_tokens":32000)")
                   ? Answer{400,
                            "This model's maximum context length is 40000 tokens. However, you "
                            "requested 52000 tokens (20000 in the messages, 32000 in the "
                            "completion)."}
                   : Answer{200, kAnswer};
    });
    const std::string words(80'000, 'a');
    for (const auto& times : {Asked(2, 0), Asked(1, 0)}) {
        gateway.post(
            "/v1/messages",
            R"({"max_tokens":32000,"messages":[{"role":"user","content":")" + words + "\"}]}");
        EXPECT_EQ(asked(), times);
        const auto sent = parsed(first.requests().back().body);
        EXPECT_NEAR(double(core::as_count(find(&sent, "max_tokens")).value()), 19'400, 100);
    }
}

// Messages need a limit, even if the client speaks another protocol and gives none.
TEST_F(ChatCalls, ALimitOfTheGatewayIsLoweredAsWell) {
    gateway.set([](auto& config) { config.providers[0].protocol = ProviderProtocol::Anthropic; });
    first.answers([](const Request& request) {
        if (request.path != "/v1/messages") return Answer{404, "what?"};
        return core::contains(request.body, R"("max_tokens":8192)")
                   ? Answer{200, R"({"content":[{"type":"text","text":"Hello"}]})"}
                   : Answer{400, "max_tokens: 32000 > 8192, which is the maximum"};
    });
    for (const auto& times : {Asked(3, 0), Asked(1, 0)}) {
        EXPECT_THAT(gateway.post("/v1/chat/completions", R"({"messages":[]})").body,
                    HasSubstr("Hello"));
        EXPECT_EQ(asked(), times);
    }
}

TEST_F(ChatCalls, WhatAVendorAddsToACallComesBackWithIt) {
    const std::string extra = R"("extra_content":{"google":{"thought_signature":"s"}})";
    const std::string call =
        R"("tool_calls":[{)" + extra +
        R"(,"id":"c","type":"function","function":{"name":"f","arguments":"{}"}}])";
    const std::string whole =
        R"({"choices":[{"finish_reason":"tool_calls","message":{)" + call + "}}]}";
    const std::string event = R"(data: {"choices":[{"delta":{)" + call + "}}]}\n\n";
    const std::string end = "data: {\"choices\":[{\"finish_reason\":\"tool_calls\"}]}\n\n";
    const std::string tools =
        R"("tools":[{"type":"function","function":{"name":"f"}}],"messages":[]})";
    for (const bool stream : {false, true}) {
        forget();
        gateway.set([&](auto& config) { config.providers[0].model_name = stream ? "x" : "y"; });
        first.answers({stream ? Answer::events({event.substr(0, 40), event.substr(40) + end})
                              : Answer{200, whole}});
        gateway.post("/v1/chat/completions", (stream ? R"({"stream":true,)" : "{") + tools);
        first.answers({{200, kAnswer}});
        for (const auto& client : kQuestions) {
            ask(client);
            EXPECT_THAT(first.requests().back().body, HasSubstr(extra)) << client.path;
        }
    }
    // Other models must not get this addition.
    gateway.set([](auto& config) { config.active_provider_id = "b"; });
    ask(kQuestions[0]);
    EXPECT_THAT(second.requests().back().body, Not(HasSubstr("extra_content")));
}

TEST_F(ChatCalls, VendorsThatWantThoughtsGetThemAtOnce) {
    gateway.set([](auto& config) { config.providers[0].provider = "deepseek"; });
    for (const auto& client : kQuestions) {
        EXPECT_THAT(ask(client), HasSubstr("Hello"));
        EXPECT_THAT(first.requests().back().body, HasSubstr(R"("reasoning_content":"hm")"));
    }
}

TEST_F(ChatCalls, AnUpstreamWithoutChatIsAskedForMessages) {
    const std::string message =
        R"({"type":"message","content":[{"type":"text","text":"Hello"}],"stop_reason":"end_turn",)"
        R"("usage":{"input_tokens":5,"output_tokens":2}})";
    first.answers([&](const Request& request) {
        if (request.path != "/v1/messages") return Answer{404, "what?"};
        if (core::contains(request.body, "thinking")) return Answer{400, "thinking: no signature"};
        return Answer{200, message};
    });
    for (const auto& client : {kQuestions[0], kQuestions[2]}) {
        gateway.set([&](auto& config) {
            config.providers[0].protocol = ProviderProtocol::Anthropic;
            config.log_retention_days += 1;
        });
        EXPECT_THAT(ask(client), HasSubstr("Hello")) << client.path;
        EXPECT_EQ(asked(), Asked(3, 0)) << client.path;
        std::string streamed = client.body;
        const auto answer = gateway.post(client.path, streamed.insert(1, R"("stream":true,)"));
        EXPECT_THAT(answer.body, HasSubstr("Hello")) << client.path;
        EXPECT_EQ(asked(), Asked(1, 0)) << client.path;
        const auto sent = first.requests().back();
        EXPECT_EQ(sent.headers.get("x-api-key"), "key-a");
        EXPECT_THAT(sent.body, HasSubstr(R"("type":"tool_result")"));
        EXPECT_EQ(gateway.state->last_hit.copy()->mode, "messages_adapter");
    }
    EXPECT_EQ(gateway.state->traffic_stats().total_output_tokens, 8u);
    // When an OpenAI provider lacks the path, it is not asked for Messages.
    gateway.set([](auto& config) { config.providers[0].protocol = ProviderProtocol::OpenAi; });
    EXPECT_THAT(ask(kQuestions[0]), HasSubstr("Hello"));
    EXPECT_EQ(asked(), Asked(1, 1));
}

}  // namespace
}  // namespace ravo::gateway
