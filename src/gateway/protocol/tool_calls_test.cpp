/*
 * Checks how tool calls are found in requests, in whole answers and in streams. The stream cases
 * share one leading text and are replayed with pieces of each size.
 */
#include "gateway/protocol/tool_calls.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ToolCalls, AreDeclaredByAFilledList) {
    EXPECT_TRUE(request_declares_tools(parsed(R"({"tools":[{}]})")));
    // An object under `tools` declares nothing, and a body that is no object gives false instead
    // of an error.
    for (const char* body : {R"({"tools":[]})", R"({"tools":{"a":1}})", "{}", "[1]", "null"})
        EXPECT_FALSE(request_declares_tools(parsed(body))) << body;
}

TEST(ToolCalls, AreMissedInWholeAnswers) {
    // Answers without a choice give false, because there is no assistant text that could lack a
    // call.
    const struct {
        const char* answer;
        bool omitted;
    } cases[] = {
        {R"({"choices":[{"finish_reason":"stop","message":{"tool_calls":[]}}]})", true},
        {R"({"choices":[{"message":{"content":"hi"}}]})", true},
        {R"({"choices":[{"finish_reason":"stop","message":{"tool_calls":[{}]}}]})", false},
        {R"({"choices":[{"finish_reason":"tool_calls"}]})", false},
        {R"({"choices":[]})", false},
        {R"({"error":"no"})", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(assistant_text_omits_tools(parsed(c.answer)), c.omitted) << c.answer;
}

// The result must not depend on where the stream is cut. After every piece it must be the same as
// when all bytes so far arrive at once.
TEST(ToolCalls, AreSeenInStreamsWhereverTheyAreCut) {
    // The content is the word `tool_calls` itself, so this event gets past the quick search for
    // that word and is turned down only after parsing.
    const std::string text =
        ": ping\n\ndata: {\"choices\":[{\"delta\":{\"content\":\"tool_calls\"}}]}\r\n\r\n";
    // The first case has braces inside the call, so a cut behind an inner one leaves a line that
    // ends like a complete event but doesn't parse. The last two show that an empty list and a
    // call in the second choice don't count.
    const struct {
        std::string event;
        bool seen;
    } cases[] = {
        {" data:{\"choices\":[{\"delta\":{\"tool_calls\":[{\"a\":{}}]}}]}", true},
        {"data: {\"choices\":[{\"finish_reason\":\"tool_calls\",\"delta\":{}}]}", true},
        {"DATA: {\"choices\":[{\"finish_reason\":\"tool_calls\"}]}", false},
        {"data: {\"choices\":[{\"delta\":{\"tool_calls\":[]}}]}", false},
        {"data: {\"choices\":[{},{\"finish_reason\":\"tool_calls\"}]}", false},
    };
    for (const auto& c : cases) {
        const std::string stream = text + c.event + "\n\ndata: [DONE]\n\n";
        for (std::size_t step = 1; step < stream.size(); ++step) {
            ToolCallWatch watch;
            bool seen = false;
            for (std::size_t at = 0; at < stream.size(); at += step) {
                seen = watch.push(std::string_view(stream).substr(at, step));
                // The end may lie past the stream in the last round. `substr` shortens the length,
                // so this is then the whole stream.
                const auto so_far = std::string_view(stream).substr(0, at + step);
                ASSERT_EQ(seen, ToolCallWatch().push(so_far)) << so_far;
            }
            EXPECT_EQ(seen, c.seen) << c.event;
        }
    }
}

}  // namespace
}  // namespace ravo::protocol
