/*
 * Turns a failure into an answer that the client's protocol accepts as a normal, finished one.
 * `words_of` chooses the text, and `notice_response` puts `kNoticeStart` before it and
 * `kForAgents` after it, then builds either one JSON document or a stream of events. The two
 * framing phrases are also how notices are recognized later: `notice_for_people` takes them off
 * again, and `notices_at_end` looks for the first in the conversation that a client sends back.
 * Changing `kNoticeStart` therefore means that notices in older conversations no longer count.
 */
#include "gateway/protocol/notice.hpp"

#include <fmt/format.h>

#include "core/json.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/messages_forms.hpp"
#include "gateway/protocol/responses_forms.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {
namespace {

using json::array;
using json::object;

constexpr std::string_view kChatId = "chatcmpl-ravo-notice";
constexpr std::string_view kMessageId = "msg_ravo_notice";
constexpr std::string_view kResponseId = "ravo-notice";
constexpr std::string_view kStreamEnd = "data: [DONE]\n\n";
constexpr std::string_view kNoticeStart = "小ra提示：";

// What the client asked for, and when.
struct Asked {
    std::string_view model;
    std::int64_t at = 0;  // in seconds since 1970
};

// Shared by whole answers and chunks, which differ in `kind` and in the choice: `message` for the
// former, `delta` for the latter. The index is set here because a notice has just one choice.
object chat_answer(std::string_view kind, const Asked& asked, object choice) {
    choice["index"] = 0;
    return {{"id", kChatId},
            {"object", kind},
            {"created", asked.at},
            {"model", asked.model},
            {"choices", array{choice}}};
}

object chat_usage() {
    return {{"prompt_tokens", 0}, {"completion_tokens", 0}, {"total_tokens", 0}};
}

// Sends the whole text in the first chunk, with a null reason to show that more follows. The
// second has an empty delta, the reason `stop` and the usage, and `[DONE]` closes the stream.
std::string chat_stream(const Asked& asked, std::string_view text) {
    constexpr std::string_view kChunk = "chat.completion.chunk";
    const object said{{"role", "assistant"}, {"content", text}};
    object end = chat_answer(kChunk, asked, {{"delta", object()}, {"finish_reason", "stop"}});
    end["usage"] = chat_usage();
    return format_sse_data(
               chat_answer(kChunk, asked, {{"delta", said}, {"finish_reason", nullptr}})) +
           format_sse_data(end) + std::string(kStreamEnd);
}

// Also the source for the stream of this protocol: `messages_events` takes the finished answer
// apart into events, so both forms come from one place.
object messages_answer(std::string_view model, std::string_view text) {
    return {{"id", kMessageId},
            {"type", "message"},
            {"role", "assistant"},
            {"model", model},
            {"content", array{object{{"type", "text"}, {"text", text}}}},
            {"stop_reason", "end_turn"},
            {"stop_sequence", nullptr},
            {"usage", {{"input_tokens", 0}, {"output_tokens", 0}}}};
}

// `output_text` repeats the text of the single output item, so the two must be given the same
// words. Unlike the answer's own id, the item's id differs from notice to notice.
object responses_answer(const Asked& asked, std::string_view text) {
    return {{"id", kResponseId},
            {"object", "response"},
            {"created_at", asked.at},
            {"model", asked.model},
            {"status", "completed"},
            {"error", nullptr},
            {"output", array{message_item(ResponseIds().item("msg", 0), text)}},
            {"output_text", text},
            {"usage", responses_usage({})}};
}

json::value whole_answer(ClientProtocol protocol, const Asked& asked, std::string_view text) {
    object answer;
    switch (protocol) {
        case ClientProtocol::Chat:
            answer = chat_answer("chat.completion", asked,
                                 {{"finish_reason", "stop"},
                                  {"message", {{"role", "assistant"}, {"content", text}}}});
            answer["usage"] = chat_usage();
            break;
        case ClientProtocol::Messages:
            answer = messages_answer(asked.model, text);
            break;
        case ClientProtocol::Responses:
            answer = responses_answer(asked, text);
            // Set here and not in `responses_answer`, so it is only in the whole answer and not in
            // the events.
            answer["parallel_tool_calls"] = false;
    }
    return answer;
}

std::string event_stream(ClientProtocol protocol, const Asked& asked, std::string_view text) {
    if (protocol == ClientProtocol::Chat) return chat_stream(asked, text);
    if (protocol == ClientProtocol::Messages)
        return messages_events(messages_answer(asked.model, text));
    return responses_events(responses_answer(asked, text));
}

// Returns the words for an upstream that has said when it will answer again.
std::string words_until(policy::NoticeKind kind, core::UtcTime until) {
    const std::string_view trouble = kind == policy::NoticeKind::Quota ? "模型额度不足"
                                     : kind == policy::NoticeKind::FreeExhausted
                                         ? "免费路由暂时都不可用"
                                         : "上游暂时不可用";
    // Rounds up to the next full minute, so that the time shown is never before the real one:
    // 12:00:01 is shown as 12:01, while 12:00:00 stays 12:00. Rounding down would make people try
    // again too early.
    return fmt::format("{}，上游说 {} 恢复。请到 RAVO 切换模型，或到时再发一句继续。", trouble,
                       core::local_minute(std::chrono::ceil<std::chrono::minutes>(until)));
}

// Returns what the gateway has done before it gave up, often nothing.
std::string what_was_tried(const policy::Notice& notice) {
    const bool is_quota = notice.kind == policy::NoticeKind::Quota;
    // The order of the conditions matters. A quota notice after a retry says that the gateway
    // waited, and leaves out a switch even if there was one. The last choice also catches the case
    // where nothing was tried, which the next check turns into an empty text.
    const std::string_view tried = notice.has_retried && is_quota              ? "等待并重试"
                                   : notice.has_retried && notice.has_switched ? "重试并切换"
                                   : notice.has_retried                        ? "重试"
                                                                               : "切换";
    if (!notice.has_retried && !notice.has_switched) return {};
    return fmt::format("，已自动{}，仍失败", tried);
}

}  // namespace

std::string words_of(const policy::Notice& notice) {
    // A known time comes before the kind, so such a notice uses the words of `words_until` and
    // doesn't mention retries or switches.
    if (notice.until) return words_until(notice.kind, *notice.until);
    switch (notice.kind) {
        case policy::NoticeKind::Quota:
            return "模型额度不足" + what_was_tried(notice) +
                   "。请到 RAVO 切换模型，或等额度恢复后再发一句继续。";
        case policy::NoticeKind::FreeExhausted:
            // Has its own wording for a retry instead of `what_was_tried`. A switch alone changes
            // nothing here.
            if (notice.has_retried)
                return "免费路由已自动换过并重试，暂时都不可用。可以在 RAVO "
                       "里改选一条，或稍后再试。";
            return "免费路由暂时都不可用。可以在 RAVO 里改选一条，或稍后再试。";
        case policy::NoticeKind::ContextTooLong:
            return "这次请求的上下文过长，上游拒绝了。请缩短对话或新开一轮后再继续。";
        case policy::NoticeKind::Auth:
            return "上游密钥无效或没有权限。请到 RAVO 检查这条模型的 Key。";
        case policy::NoticeKind::Credit:
            return "上游账户余额不足。请到服务商充值，或到 RAVO 切换模型，再发一句继续。";
        case policy::NoticeKind::BadRequest:
            return "上游拒绝了这次请求。请看 RAVO 日志里的状态码和原因，不要原样重试。";
        case policy::NoticeKind::Untrusted:
            return "上游的证书不受信任，常见于公司代理。请把代理的根证书装进系统，再发一句继续。";
        case policy::NoticeKind::NoModel:
            return "还没有模型能答。请到 RAVO 添加或启用一个模型，再发一句继续。";
        case policy::NoticeKind::UpstreamDown:
            break;
    }
    // Reached by `UpstreamDown` through its `break`, and by a kind that the switch doesn't list,
    // so a text is returned in either case.
    return "上游暂时不可用" + what_was_tried(notice) + "。请稍后再发一句继续，或到 RAVO 切换模型。";
}

net::Response notice_response(ClientProtocol protocol, std::string_view model,
                              const policy::Notice& notice, bool stream, const core::Clock& clock) {
    const std::string text = std::string(kNoticeStart).append(words_of(notice)).append(kForAgents);
    const Asked asked{model, core::unix_seconds(clock.utc())};
    // The status is 200 although the request failed, since the notice has to pass for an answer of
    // the model.
    net::Response response =
        stream ? net::text_response(200, "text/event-stream; charset=utf-8",
                                    event_stream(protocol, asked, text))
               : net::text_response(200, "application/json",
                                    core::write_sorted(whole_answer(protocol, asked, text)));
    // Keeps a cache from answering a later request with this failure without asking the gateway
    // again.
    response.headers.set("cache-control", "no-cache");
    return response;
}

std::optional<std::string> notice_for_people(std::string_view answer) {
    answer = core::trim(answer);
    // Both phrases are required. An ordinary answer that merely begins like a notice, or a notice
    // that was cut off, gives nothing.
    if (!answer.starts_with(kNoticeStart) || !answer.ends_with(kForAgents)) return std::nullopt;
    answer.remove_prefix(kNoticeStart.size());
    answer.remove_suffix(kForAgents.size());
    return std::string(answer);
}

std::size_t notices_at_end(const json::value& request) {
    const json::value* messages = core::find(&request, "messages");
    // Chat and Messages keep the conversation in `messages`, Responses in `input`. When `input` is
    // plain text instead of a list, there is no history and the count is 0.
    const auto* list = core::as_array(messages ? messages : core::find(&request, "input"));
    std::size_t notices = 0;
    // Walks back from the newest entry and skips what the user said. For example, answer, user,
    // notice, user, notice, user gives 2, because the walk ends at the ordinary answer.
    for (std::size_t i = list ? list->size() : 0; i-- > 0;) {
        const json::value& message = (*list)[i];
        const auto type = core::as_text(core::find(&message, "type")).value_or("");
        // A call such as `function_call` is an entry without a role, but it still comes from the
        // model. It ends the run, because the model did answer there.
        if (type.ends_with("_call")) break;
        if (core::as_text(core::find(&message, "role")) != "assistant") continue;
        const std::string text = content_value_to_text(core::find(&message, "content"));
        // Only the start is compared, so a notice still counts if the client has changed or cut
        // its end.
        if (!core::trim(text).starts_with(kNoticeStart)) break;
        ++notices;
    }
    return notices;
}

}  // namespace ravo::protocol
