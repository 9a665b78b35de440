#include "gateway/protocol/messages_forms.hpp"

#include <gmock/gmock.h>

#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using testing::HasSubstr;

const std::string kAnswer =
    R"({"content":[{"signature":"s","thinking":"Hm.","type":"thinking"},)"
    R"({"text":"I run it.","type":"text"},)"
    R"({"id":"c","input":{"a":[1]},"name":"run","type":"tool_use"},)"
    R"({"id":"d","input":"ls","name":"run","type":"tool_use"},{"data":"x","type":"redacted"}],)"
    R"("id":"m","role":"assistant","stop_reason":"tool_use","stop_sequence":null,)"
    R"("type":"message","usage":{"input_tokens":3,"output_tokens":9}})";

// notice_test.cpp compares every event of a text. This test is about other answers.
TEST(MessagesForms, TurnIntoEachOther) {
    const std::string events = replay_messages_answer(kAnswer).value();
    EXPECT_THAT(events, HasSubstr(R"({"partial_json":"{\"a\":[1]}","type":"input_json_delta"})"));
    EXPECT_THAT(events, HasSubstr(R"("content_block":{"id":"c","input":{},"name":"run")"));
    EXPECT_EQ(collect_messages_stream(events).value(), kAnswer);
}

TEST(MessagesForms, PiecesAreJoinedAndTheLastCountsHold) {
    EXPECT_EQ(
        collect_messages_stream(
            R"(data: {"type":"message_start","message":{"usage":{"input_tokens":3,"output_tokens":1}}}
data: {"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}}
data: {"type":"ping"}
data: {"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"He"}}
data: {"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"llo"}}
data: {"type":"content_block_start","index":1,"content_block":{"type":"tool_use","input":{}}}
data: {"type":"content_block_delta","index":1,"delta":{"type":"input_json_delta","partial_json":"{\"a\""}}
data: {"type":"content_block_delta","index":1,"delta":{"type":"input_json_delta","partial_json":":1}"}}
data: {"type":"message_delta","delta":{"stop_reason":"tool_use"},"usage":{"input_tokens":0,"output_tokens":7}}
data: {"type":"message_stop"})")
            .value(),
        R"({"content":[{"text":"Hello","type":"text"},{"input":{"a":1},"type":"tool_use"}],)"
        R"("stop_reason":"tool_use","usage":{"input_tokens":3,"output_tokens":7}})");
}

TEST(MessagesForms, NothingAndHalfAnAnswerAreNone) {
    for (const char* text :
         {"", "null", "<html>", R"({"type":"error","error":{"message":"no"}})"}) {
        EXPECT_FALSE(replay_messages_answer(text)) << text;
        EXPECT_FALSE(collect_messages_stream("data: " + std::string(text) + "\n\n")) << text;
    }
    const std::string events = replay_messages_answer(kAnswer).value();
    EXPECT_FALSE(collect_messages_stream(events.substr(0, events.find("event: message_stop"))));
}

}  // namespace
}  // namespace ravo::protocol
