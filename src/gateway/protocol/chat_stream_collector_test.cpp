#include "gateway/protocol/chat_stream_collector.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ChatStreamCollector, PutsTheAnswerTogether) {
    const std::string events =
        R"(data: {"id":"i","model":"x","created":7,"object":"chat.completion.chunk","usage":null,)"
        R"("choices":[{"index":0,"delta":{"role":"assistant","content":"","reasoning_content":"a"}}]}
data: {"id":"i","choices":[{"index":0,"delta":{"content":"Hel","reasoning_content":"b"}},{"index":1,"delta":{"content":"two"}}]}
data: {"id":"i","choices":[{"index":0,"delta":{"content":"lo","tool_calls":[{"index":0,"id":"c","function":{"name":"run"}}]}}]}
data: {"id":"i","choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"function":{"arguments":"{}"}}]}}]}
: note
data: {"id":"i","choices":[{"index":0,"delta":{},"finish_reason":"tool_calls"}]}
data: {"id":"i","choices":[],"usage":{"prompt_tokens":3,"completion_tokens":2,"total_tokens":5}}
data: [DONE]
)";
    EXPECT_EQ(parsed(collect_chat_stream(events).value()), parsed(R"({
        "id":"i","model":"x","created":7,"object":"chat.completion",
        "usage":{"prompt_tokens":3,"completion_tokens":2,"total_tokens":5},
        "choices":[
          {"index":0,"finish_reason":"tool_calls","message":{"role":"assistant","content":"Hello",
           "reasoning_content":"ab","tool_calls":[
             {"id":"c","type":"function","function":{"name":"run","arguments":"{}"}}]}},
          {"index":1,"finish_reason":null,"message":{"role":"assistant","content":"two"}}]})"));
}

TEST(ChatStreamCollector, AFailureIsNoAnswer) {
    EXPECT_EQ(collect_chat_stream("data: {\"choices\":[{\"delta\":{\"content\":\"a\"}}]}\n"
                                  "data: {\"error\":{\"message\":\"no credit\"}}\n")
                  .error()
                  .message,
              "no credit");
    EXPECT_FALSE(collect_chat_stream("data: [DONE]\n"));
    EXPECT_FALSE(replay_chat_answer("<html>"));
}

TEST(ChatStreamCollector, AReplayedAnswerIsTheSameAnswer) {
    const std::string answer =
        R"({"choices":[{"finish_reason":"tool_calls","index":0,"message":{"content":"Hello",)"
        R"("reasoning_content":"ab","role":"assistant","tool_calls":[)"
        R"({"function":{"arguments":"{}","name":"run"},"id":"c","type":"function"},)"
        R"({"function":{"arguments":"","name":"stop"},"id":"d","type":"function"}]}}],)"
        R"("id":"i","object":"chat.completion","usage":{"completion_tokens":2,"prompt_tokens":3}})";
    const std::string events = replay_chat_answer(answer).value();
    EXPECT_EQ(collect_chat_stream(events).value(), answer);
    EXPECT_THAT(events,
                testing::StartsWith(
                    R"(data: {"choices":[{"delta":{"reasoning_content":"ab","role":"assistant"},)"
                    R"("finish_reason":null,"index":0}],"id":"i","object":"chat.completion.chunk"})"
                    "\n\n"));
    EXPECT_THAT(events, testing::EndsWith("data: [DONE]\n\n"));
}

TEST(ChatStreamCollector, AnErrorIsReplayedAsItStands) {
    EXPECT_EQ(replay_chat_answer(R"({"error":{"message":"no credit"}})").value(),
              "data: {\"error\":{\"message\":\"no credit\"}}\n\ndata: [DONE]\n\n");
}

}  // namespace
}  // namespace ravo::protocol
