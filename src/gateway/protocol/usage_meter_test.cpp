/*
 * Feeds answers to a `UsageMeter` in pieces and checks what it hands out. The first test cuts each
 * answer in every step size and adds up the increases. The others look at single returns and at
 * the log, where estimates go instead of into the counts.
 */
#include "gateway/protocol/usage_meter.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::TokenUsage;

TEST(UsageMeter, CountsEachTokenOnceWhereverTheAnswerIsCut) {
    const std::string chat =
        "data: {\"choices\":[],\"usage\":null}\r\n\r\n"
        "data: {\"usage\":{\"prompt_tokens\":10,\"completion_tokens\":1}}\r\n\r\n"
        "data: {\"usage\":{\"prompt_tokens\":10,\"completion_tokens\":5}}\r\n\r\n"
        "data: [DONE]";
    // The second event has no input count and the last one has no line break. The result must
    // still be 100 and 45.
    const std::string messages =
        "event: message_start\n"
        "data: {\"message\":{\"usage\":{\"input_tokens\":100,\"output_tokens\":1}}}\n\n"
        "data: {\"usage\":{\"output_tokens\":20}}\n\n"
        "data: {\"usage\":{\"input_tokens\":100,\"output_tokens\":45}}";
    // The types are partly wrong or in capitals on purpose: `chat` as plain text must be
    // recognised by its first byte. JSON that breaks off counts nothing.
    const struct {
        const char* type;
        std::string answer;
        TokenUsage usage;
    } cases[] = {
        {"text/event-stream; charset=utf-8", chat, {10, 5}},
        {"text/plain", chat, {10, 5}},
        {"Text/Event-Stream", messages, {100, 45}},
        {"text/event-stream", "data: {\"response\":{\"usage\":{\"input_tokens\":3}}}\n\n", {3, 0}},
        {"application/json",
         "\n{\n\"usage\": {\n\"prompt_tokens\": 7,\n\"completion_tokens\": 2}}\n",
         {7, 2}},
        {"application/json", "{\"usage\":{\"prompt_tokens\":7}", {0, 0}},
        {"audio/mpeg", "ID3\x04", {0, 0}},
    };
    for (const auto& c : cases)
        for (std::size_t step = 1; step <= c.answer.size(); ++step) {
            UsageMeter meter(c.type, "id");
            TokenUsage sum;
            const auto add = [&](const std::optional<TokenUsage>& more) {
                if (!more) return;
                sum.input += more->input;
                sum.output += more->output;
            };
            for (std::size_t at = 0; at < c.answer.size(); at += step)
                add(meter.push(std::string_view(c.answer).substr(at, step)));
            add(meter.finish());
            // A second `finish()` must add nothing, or the sum would exceed the total.
            add(meter.finish());
            EXPECT_EQ(sum, c.usage) << c.answer << " in steps of " << step;
            EXPECT_EQ(meter.total(), c.usage);
        }
}

TEST(UsageMeter, HandsOutTheIncreaseAtOnce) {
    UsageMeter meter("text/event-stream", "id");
    EXPECT_EQ(meter.push("data: {\"usage\":{\"input_tokens\":10,\"output_tokens\":5}}\n"),
              (TokenUsage{10, 5}));
    // The lower input count must not reduce the total of 10, and the output hasn't grown, so there
    // is nothing to return.
    EXPECT_EQ(meter.push("data: {\"usage\":{\"input_tokens\":0,\"output_tokens\":5}}\n"),
              std::nullopt);
    // 9 reported so far minus the 5 already handed out leaves 4.
    EXPECT_EQ(meter.push("data: {\"usage\":{\"output_tokens\":9}}\n"), (TokenUsage{0, 4}));
}

TEST(UsageMeter, NeverCountsEstimates) {
    core::LogCapture log;
    UsageMeter meter("", "id");
    // The return value doesn't matter here, because JSON is only read in `finish()`.
    meter.push(R"({"usage":{"input_tokens":10,"output_tokens":5,"ravo_estimated":true}})");
    EXPECT_EQ(meter.finish(), std::nullopt);
    EXPECT_TRUE(log.has("request_id=id estimated_input_tokens=10 estimated_output_tokens=5"));

    const auto question =
        std::make_shared<const std::string>(R"({"messages":[{"content":"12345678"}]})");
    // This answer reports no usage. With a question at hand the meter logs an estimate for both
    // sides, yet still returns nothing.
    UsageMeter silent("", "id", question);
    silent.push(R"({"text":"12345"})");
    EXPECT_EQ(silent.finish(), std::nullopt);
    EXPECT_TRUE(log.has("request_id=id estimated_input_tokens=6 estimated_output_tokens=4"));
}

}  // namespace
}  // namespace ravo::protocol
