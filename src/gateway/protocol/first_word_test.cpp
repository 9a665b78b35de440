#include "gateway/protocol/first_word.hpp"

#include <gtest/gtest.h>

namespace ravo::protocol {
namespace {

TEST(FirstWord, StandsBehindThePreparationsOfEveryProtocol) {
    const struct {
        FirstWord expected;
        const char* data;
    } cases[] = {
        {FirstWord::NotYet, "[DONE]"},
        {FirstWord::NotYet, R"({"choices":[{"delta":{"role":"assistant","content":""}}]})"},
        {FirstWord::NotYet, R"({"choices":[],"usage":{"prompt_tokens":1}})"},
        {FirstWord::Answer, R"({"choices":[{"delta":{"content":"a"}}]})"},
        {FirstWord::Answer, R"({"choices":[{"text":"a","index":0}]})"},
        {FirstWord::NotYet, R"({"choices":[{"text":"","index":0}]})"},
        {FirstWord::Answer, R"({"choices":[{"delta":{"tool_calls":[{"index":0}]}}]})"},
        {FirstWord::Answer, R"({"choices":[{"delta":{},"finish_reason":"stop"}]})"},
        {FirstWord::Error, R"({"error":{"message":"busy"}})"},
        {FirstWord::NotYet, R"({"type":"message_start","message":{"content":[]}})"},
        {FirstWord::Answer, R"({"type":"message_delta","delta":{"stop_reason":"end_turn"}})"},
        {FirstWord::Error, R"({"type":"error","error":{"type":"overloaded_error"}})"},
        {FirstWord::NotYet, R"({"type":"response.created","response":{"error":null}})"},
        {FirstWord::Answer, R"({"type":"response.output_text.delta","delta":"a"})"},
        {FirstWord::Error, R"({"type":"response.failed","response":{"error":{"message":"no"}}})"},
    };
    for (const auto& c : cases) EXPECT_EQ(first_word_in(c.data), c.expected) << c.data;
}

}  // namespace
}  // namespace ravo::protocol
