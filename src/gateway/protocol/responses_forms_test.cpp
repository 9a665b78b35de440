/*
 * Checks that an answer survives the way into events and back, and that text without a finished
 * answer fails in both directions.
 */
#include "gateway/protocol/responses_forms.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using testing::HasSubstr;

// notice_test.cpp compares every event of a message. This test is about other answers.
TEST(ResponsesForms, TurnIntoEachOther) {
    // The members are sorted and have no spaces between them, because the collected answer is
    // written that way and is compared as text. The message is the second item, hence output_index
    // 1 below.
    const std::string answer =
        R"({"id":"r","model":"m","output":[)"
        R"({"arguments":"{}","call_id":"c","id":"f","name":"run","type":"function_call"},)"
        R"({"content":[{"refusal":"no","type":"refusal"}],"id":"g","type":"message"}],)"
        R"("status":"incomplete"})";
    const std::string events = replay_responses_answer(answer).value();
    EXPECT_THAT(events, HasSubstr(R"("output_index":1,"part":{"refusal":"no","type":"refusal"})"));
    EXPECT_THAT(events, HasSubstr("event: response.incomplete"));
    EXPECT_EQ(collect_responses_stream(events).value(), answer);
}

TEST(ResponsesForms, NothingIsNoAnswer) {
    for (const char* text : {"", "null", R"({"error":{"message":"no"}})", "<html>"}) {
        EXPECT_FALSE(replay_responses_answer(text)) << text;
        EXPECT_FALSE(collect_responses_stream("data: " + std::string(text) + "\n\n")) << text;
    }
    // This stream has a response, but one that never finished, so it must not pass for an answer.
    EXPECT_FALSE(collect_responses_stream(
        "data: {\"response\":{\"status\":\"in_progress\"},\"type\":\"response.created\"}\n\n"));
}

}  // namespace
}  // namespace ravo::protocol
