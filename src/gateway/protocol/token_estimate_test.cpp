/*
 * Checks the count of characters and the sum over a chat body against tables of small inputs.
 */
#include "gateway/protocol/token_estimate.hpp"

#include <gtest/gtest.h>

namespace ravo::protocol {
namespace {

TEST(TokenEstimate, CountsQuartersForAsciiAndOnesForTheRest) {
    const struct {
        const char* text;
        std::uint64_t tokens;
    } cases[] = {
        {"", 1},
        {"a", 1},
        {"abcd", 1},
        {"abcde", 2},
        {"Hello, world", 3},
        {"\n\n\n", 3},
        {"今天天气很好", 6},
        {"é", 1},
        {"a é", 2},
    };
    for (const auto& c : cases) EXPECT_EQ(estimate_output_tokens(c.text), c.tokens) << c.text;
}

TEST(TokenEstimate, AddsUpWhatARequestHolds) {
    // The list with "abcdef" is ten characters of JSON, so it adds 3 to the 4 around the message.
    // A null content is written as four characters and adds 1. The bare 7 has no content but still
    // costs the 4 that each message costs.
    const struct {
        const char* body;
        std::uint64_t tokens;
    } cases[] = {
        {"not json", 2},
        {"{}", 1},
        {R"({"messages":[{"content":""}]})", 5},
        {R"({"messages":[{"content":null}]})", 5},
        {R"({"messages":[{"content":[]},7]})", 8},
        {R"({"messages":[{"content":[{"text":"abcde"},"abcd",{"a":1}]}]})", 4 + 2 + 1 + 2},
        {R"({"messages":[{"tool_calls":["abcdef"]}]})", 4 + 3},
        {R"({"tools":null})", 1},
        {R"({"tools":[],"instructions":"abcde"})", 1 + 2},
    };
    for (const auto& c : cases) EXPECT_EQ(estimate_chat_input_tokens(c.body), c.tokens) << c.body;
}

}  // namespace
}  // namespace ravo::protocol
