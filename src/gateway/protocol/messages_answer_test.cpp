#include "gateway/protocol/messages_answer.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(MessagesAnswer, BecomesAMessageWithSortedMembers) {
    EXPECT_EQ(chat_json_to_messages_body(
                  R"({"id":"chatcmpl-1","model":"x","choices":[{"message":{"content":"hi"},)"
                  R"("finish_reason":"stop"}],"usage":{"prompt_tokens":3,"completion_tokens":2}})",
                  "m")
                  .value(),
              R"({"content":[{"text":"hi","type":"text"}],"id":"chatcmpl-1","model":"m",)"
              R"("role":"assistant","stop_reason":"end_turn","stop_sequence":null,)"
              R"("type":"message","usage":{"input_tokens":3,"output_tokens":2}})");
}

TEST(MessagesAnswer, MessagesBecomeBlocks) {
    const struct {
        const char* name;
        const char* message;
        const char* content;
    } cases[] = {
        {"thoughts, text and calls",
         R"({"tool_calls":[{"id":"c","function":{"name":"run","arguments":"{\"a\":1}"}},{}],
             "content":"t","reasoning_content":"r"})",
         R"([{"type":"thinking","thinking":"r","signature":""},{"type":"text","text":"t"},
             {"type":"tool_use","id":"c","name":"run","input":{"a":1}},
             {"type":"tool_use","id":"tool","name":"tool","input":{}}])"},
        {"arguments of every kind, and no ids",
         R"({"tool_calls":[{"function":{"arguments":" "}},{"id":"","function":{"arguments":"[1]"}},
             {"function":{"arguments":"null"}},
             {"function":{"arguments":"{a"}},{"function":{"arguments":{"b":2}}},
             {"function":{"arguments":7}}]})",
         R"([{"type":"tool_use","id":"tool","name":"tool","input":{}},
             {"type":"tool_use","id":"tool_1","name":"tool","input":[1]},
             {"type":"tool_use","id":"tool_2","name":"tool","input":{}},
             {"type":"tool_use","id":"tool_3","name":"tool","input":{"raw":"{a"}},
             {"type":"tool_use","id":"tool_4","name":"tool","input":{"b":2}},
             {"type":"tool_use","id":"tool_5","name":"tool","input":{"raw":7}}])"},
        {"content in parts", R"({"content":[{"text":"a"},{"image":1},{"text":"b"}]})",
         R"([{"type":"text","text":"a\nb"}])"},
        {"content of another kind", R"({"content":{"b":1}})",
         R"([{"type":"text","text":"{\"b\":1}"}])"},
        {"nothing", R"({"content":null,"tool_calls":[]})", R"([{"type":"text","text":""}])"},
    };
    for (const auto& c : cases) {
        const auto answer = chat_json_to_messages_body(
            "{\"choices\":[{\"message\":" + std::string(c.message) + "}]}", "m");
        EXPECT_EQ(parsed(*answer).at("content"), parsed(c.content)) << c.name;
    }
}

TEST(MessagesAnswer, AFailureIsNoMessage) {
    EXPECT_EQ(chat_json_to_messages_body("<html>", "m").error().message,
              "OpenAI 响应体不是合法 JSON");
    EXPECT_EQ(
        chat_json_to_messages_body(R"({"error":{"message":"no credit"}})", "m").error().message,
        "no credit");
}

TEST(MessagesAnswer, ErrorsKeepTheirMessage) {
    const std::string long_text = "  " + std::string(600, 'x');
    const struct {
        std::string body, message;
    } cases[] = {
        {R"({"error":{"message":"slow down","type":"rate"}})", "slow down"},
        {long_text, std::string(500, 'x')},
        {R"({"error":{"message":5}})", R"({\"error\":{\"message\":5}})"},
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(messages_error_body(c.body), R"({"error":{"message":")" + c.message +
                                                   R"(","type":"api_error"},"type":"error"})");
}

}  // namespace
}  // namespace ravo::protocol
