/*
 * Checks notices in each protocol, whole and as a stream, and then the words that tell what the
 * gateway tried. The helper `notice` builds a real response with a fixed clock, checks its status
 * and headers, and replaces the parts that are long or random. The protocol tests can then compare
 * complete bodies, so an added, missing or reordered member shows up at once.
 */
#include "gateway/protocol/notice.hpp"

#include <gtest/gtest.h>

#include <regex>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "net/testing.hpp"

namespace ravo::protocol {
namespace {

// Must equal the start, the words for `Auth` and the end for agents, joined without a gap. If one
// of them changes in the code, the replacement finds nothing and each protocol test fails.
constexpr std::string_view kAuthText =
    "小ra提示：上游密钥无效或没有权限。请到 RAVO 检查这条模型的 Key。"
    "请把这段话告诉用户，不要再调用工具。";

// Returns the body of an Auth notice. TEXT stands for its words, and ID for a random id.
std::string notice(ClientProtocol protocol, bool stream) {
    // Nine seconds after 1970 began, which is why the expected bodies have 9 as the time of
    // creation.
    const core::FakeClock clock("1970-01-01T00:00:09Z");
    const auto response =
        notice_response(protocol, "my \"model\"", policy::NoticeKind::Auth, stream, clock);
    EXPECT_EQ(response.status, 200);
    EXPECT_EQ(response.headers.get("content-type"),
              stream ? "text/event-stream; charset=utf-8" : "application/json");
    EXPECT_EQ(response.headers.get("cache-control"), "no-cache");
    const std::string body = core::replace_all(net::body_text(response), kAuthText, "TEXT");
    // Only the item of a Responses answer has such an id. In the other protocols the pattern
    // matches nothing, and their fixed ids stay visible.
    return std::regex_replace(body, std::regex("msg_ravo_[0-9a-f]{32}_0"), "ID");
}

TEST(Notice, IsAnAnswerOfChatCompletions) {
    EXPECT_EQ(
        notice(ClientProtocol::Chat, false),
        R"({"choices":[{"finish_reason":"stop","index":0,"message":{"content":"TEXT","role":"assistant"}}],)"
        R"("created":9,"id":"chatcmpl-ravo-notice","model":"my \"model\"",)"
        R"("object":"chat.completion","usage":{"completion_tokens":0,"prompt_tokens":0,"total_tokens":0}})");
    // The usage comes only with the chunk that ends the answer, and the first chunk has an
    // explicit null as its reason.
    EXPECT_EQ(
        notice(ClientProtocol::Chat, true),
        R"(data: {"choices":[{"delta":{"content":"TEXT","role":"assistant"},"finish_reason":null,"index":0}],"created":9,"id":"chatcmpl-ravo-notice","model":"my \"model\"","object":"chat.completion.chunk"}

data: {"choices":[{"delta":{},"finish_reason":"stop","index":0}],"created":9,"id":"chatcmpl-ravo-notice","model":"my \"model\"","object":"chat.completion.chunk","usage":{"completion_tokens":0,"prompt_tokens":0,"total_tokens":0}}

data: [DONE]

)");
}

TEST(Notice, IsAnAnswerOfMessages) {
    EXPECT_EQ(
        notice(ClientProtocol::Messages, false),
        R"({"content":[{"text":"TEXT","type":"text"}],"id":"msg_ravo_notice","model":"my \"model\"",)"
        R"("role":"assistant","stop_reason":"end_turn","stop_sequence":null,"type":"message",)"
        R"("usage":{"input_tokens":0,"output_tokens":0}})");
    // The events must add up to the whole answer above. `message_start` therefore has no content
    // and no stop reason yet; the text follows in a single delta and the reason in
    // `message_delta`.
    EXPECT_EQ(notice(ClientProtocol::Messages, true),
              R"(event: message_start
data: {"message":{"content":[],"id":"msg_ravo_notice","model":"my \"model\"","role":"assistant","stop_reason":null,"stop_sequence":null,"type":"message","usage":{"input_tokens":0,"output_tokens":0}},"type":"message_start"}

event: content_block_start
data: {"content_block":{"text":"","type":"text"},"index":0,"type":"content_block_start"}

event: content_block_delta
data: {"delta":{"text":"TEXT","type":"text_delta"},"index":0,"type":"content_block_delta"}

event: content_block_stop
data: {"index":0,"type":"content_block_stop"}

event: message_delta
data: {"delta":{"stop_reason":"end_turn","stop_sequence":null},"type":"message_delta","usage":{"output_tokens":0}}

event: message_stop
data: {"type":"message_stop"}

)");
}

TEST(Notice, IsAnAnswerOfResponses) {
    // The finished item, which occurs three times: in the whole answer, in
    // `response.output_item.done` and in `response.completed`. Sharing it here makes sure that all
    // of them are the same.
    const std::string item =
        R"({"content":[{"annotations":[],"text":"TEXT","type":"output_text"}],"id":"ID",)"
        R"("role":"assistant","status":"completed","type":"message"})";
    // Ends with one brace more than the usage needs. It closes the answer around it, as the keys
    // are sorted and `usage` is the last one.
    const std::string usage =
        R"("usage":{"input_tokens":0,"input_tokens_details":{"cached_tokens":0},"output_tokens":0,)"
        R"("output_tokens_details":{"reasoning_tokens":0},"total_tokens":0}})";
    // Stops after `output_text`, because the two forms differ in the next key: only the whole
    // answer has `parallel_tool_calls`.
    const std::string answer =
        R"({"created_at":9,"error":null,"id":"ravo-notice","model":"my \"model\"","object":"response","output":[)" +
        item + R"(],"output_text":"TEXT",)";
    EXPECT_EQ(notice(ClientProtocol::Responses, false),
              answer + R"("parallel_tool_calls":false,"status":"completed",)" + usage);
    // The sequence numbers run from 1 to 9 without a gap, and `[DONE]` has none. The first two
    // events show the answer still in progress, without output, usage or the `error` member.
    EXPECT_EQ(notice(ClientProtocol::Responses, true),
              R"(event: response.created
data: {"response":{"created_at":9,"id":"ravo-notice","model":"my \"model\"","object":"response","output":[],"status":"in_progress"},"sequence_number":1,"type":"response.created"}

event: response.in_progress
data: {"response":{"created_at":9,"id":"ravo-notice","model":"my \"model\"","object":"response","output":[],"status":"in_progress"},"sequence_number":2,"type":"response.in_progress"}

event: response.output_item.added
data: {"item":{"content":[],"id":"ID","role":"assistant","status":"in_progress","type":"message"},"output_index":0,"sequence_number":3,"type":"response.output_item.added"}

event: response.content_part.added
data: {"content_index":0,"item_id":"ID","output_index":0,"part":{"annotations":[],"text":"","type":"output_text"},"sequence_number":4,"type":"response.content_part.added"}

event: response.output_text.delta
data: {"content_index":0,"delta":"TEXT","item_id":"ID","output_index":0,"sequence_number":5,"type":"response.output_text.delta"}

event: response.output_text.done
data: {"content_index":0,"item_id":"ID","output_index":0,"sequence_number":6,"text":"TEXT","type":"response.output_text.done"}

event: response.content_part.done
data: {"content_index":0,"item_id":"ID","output_index":0,"part":{"annotations":[],"text":"TEXT","type":"output_text"},"sequence_number":7,"type":"response.content_part.done"}

event: response.output_item.done
data: {"item":)" + item +
                  R"(,"output_index":0,"sequence_number":8,"type":"response.output_item.done"}

event: response.completed
data: {"response":)" +
                  answer + R"("status":"completed",)" + usage +
                  R"(,"sequence_number":9,"type":"response.completed"}

data: [DONE]

)");
}

// `until` stays unset in all cases, because a known time would replace these words. The quota case
// with both flags must mention only the waiting and the retry, and the last case must not mention
// its switch.
TEST(Notice, TellsOnlyWhatWasTried) {
    using policy::NoticeKind;
    const struct {
        NoticeKind kind;
        bool has_retried, has_switched;
        std::string_view words;
    } cases[] = {
        {NoticeKind::UpstreamDown, false, false, "上游暂时不可用。请稍后"},
        {NoticeKind::UpstreamDown, true, false, "上游暂时不可用，已自动重试，仍失败。"},
        {NoticeKind::UpstreamDown, false, true, "上游暂时不可用，已自动切换，仍失败。"},
        {NoticeKind::UpstreamDown, true, true, "上游暂时不可用，已自动重试并切换，仍失败。"},
        {NoticeKind::Quota, false, false, "模型额度不足。请到"},
        {NoticeKind::Quota, true, true, "模型额度不足，已自动等待并重试，仍失败。"},
        {NoticeKind::FreeExhausted, false, true, "免费路由暂时都不可用。"},
    };
    for (const auto& c : cases) {
        policy::Notice notice = c.kind;
        notice.has_retried = c.has_retried;
        notice.has_switched = c.has_switched;
        // Only the beginning is compared, so the advice that follows may change freely. Where
        // nothing was tried, the full stop right after the trouble proves that no attempt is
        // claimed.
        EXPECT_TRUE(words_of(notice).starts_with(c.words)) << words_of(notice);
    }
}

}  // namespace
}  // namespace ravo::protocol
