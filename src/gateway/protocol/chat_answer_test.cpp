#include "gateway/protocol/chat_answer.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "gateway/protocol/chat_stream_collector.hpp"
#include "gateway/protocol/messages_forms.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;
using testing::HasSubstr;

constexpr const char* kMessage =
    R"({"id":"msg_1","type":"message","role":"assistant","model":"up","content":[
        {"type":"thinking","thinking":"hm","signature":"s"},{"type":"text","text":"Let me look."},
        {"type":"tool_use","id":"a","name":"f","input":{"x":1}},
        {"type":"tool_use","id":"b","name":"g","input":{}}],
        "stop_reason":"tool_use","stop_sequence":null,
        "usage":{"input_tokens":5,"cache_read_input_tokens":90,"cache_creation_input_tokens":1,
          "output_tokens":7}})";

TEST(ChatAnswer, AMessageBecomesACompletion) {
    const core::FakeClock clock("1970-01-01T00:00:09Z");
    const std::string whole = messages_json_to_chat_body(kMessage, clock).value();
    EXPECT_EQ(parsed(whole), parsed(R"({"id":"msg_1","object":"chat.completion","created":9,
        "model":"up","choices":[{"index":0,"finish_reason":"tool_calls","message":{
          "role":"assistant","content":"Let me look.","reasoning_content":"hm","tool_calls":[
            {"id":"a","type":"function","function":{"name":"f","arguments":"{\"x\":1}"}},
            {"id":"b","type":"function","function":{"name":"g","arguments":"{}"}}]}}],
        "usage":{"prompt_tokens":96,"completion_tokens":7,"total_tokens":103,
          "prompt_tokens_details":{"cached_tokens":90}}})"));
    EXPECT_EQ(messages_json_to_chat_body(R"({"type":"error","error":{"message":"no"}})", clock)
                  .error()
                  .message,
              "no");

    // A stream with the same answer gives the same result, in pieces of any size.
    const std::string events = messages_events(parsed(kMessage).get_object());
    for (const std::size_t size : {1ul, 50ul, events.size()}) {
        ChatStream stream(clock);
        std::string chunks;
        for (std::size_t at = 0; at < events.size(); at += size)
            chunks += stream.feed(std::string_view(events).substr(at, size));
        chunks += stream.finish().value();
        EXPECT_EQ(parsed(collect_chat_stream(chunks).value()), parsed(whole));
        EXPECT_TRUE(chunks.ends_with("data: [DONE]\n\n"));
    }
}

TEST(ChatAnswer, AStreamThatStopsHalfwayIsNoAnswer) {
    const core::FakeClock clock;
    const std::string start = R"(data: {"type":"message_start","message":{"id":"m"}})"
                              "\n";
    ChatStream cut(clock);
    cut.feed(start);
    EXPECT_FALSE(cut.finish());

    ChatStream without_stop(clock);
    without_stop.feed(start);
    without_stop.feed(R"(data: {"type":"message_delta","delta":{"stop_reason":"max_tokens"}})"
                      "\n");
    EXPECT_TRUE(without_stop.finish().value().ends_with("data: [DONE]\n\n"));

    ChatStream failed(clock);
    EXPECT_THAT(failed.feed(R"(data: {"type":"error","error":{"message":"Overloaded"}})"
                            "\n"),
                HasSubstr(R"({"error":{"message":"Overloaded"}})"));
    EXPECT_TRUE(failed.finish());
}

}  // namespace
}  // namespace ravo::protocol
