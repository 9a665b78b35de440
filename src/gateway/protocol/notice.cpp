#include "gateway/protocol/notice.hpp"

#include <string>

#include "core/json.hpp"
#include "gateway/protocol/messages_forms.hpp"
#include "gateway/protocol/responses_forms.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {
namespace {

using json::array;
using json::object;

constexpr std::string_view kChatId = "chatcmpl-ravo-notice";
constexpr std::string_view kMessageId = "msg_ravo_notice";
constexpr std::string_view kResponseId = "ravo-notice";
constexpr std::string_view kStreamEnd = "data: [DONE]\n\n";

std::string_view text_of(policy::NoticeKind kind) {
    switch (kind) {
        case policy::NoticeKind::Quota:
            return "小ra提示：模型额度不足，已自动等待并重试，仍失败。请到 RAVO "
                   "切换模型，或等额度恢复后再发一句继续。请把这段话告诉用户，不要再调用工具。";
        case policy::NoticeKind::FreeExhausted:
            return "小ra提示：免费路由已自动换过并重试，暂时都不可用。可以在 RAVO "
                   "里改选一条，或稍后再试。请把这段话告诉用户，不要再调用工具。";
        case policy::NoticeKind::ContextTooLong:
            return "小ra提示：这次请求的上下文过长，上游拒绝了。请缩短对话或新开一轮后再继续。"
                   "请把这段话告诉用户，不要再调用工具。";
        case policy::NoticeKind::Auth:
            return "小ra提示：上游密钥无效或没有权限。请到 RAVO 检查这条模型的 Key。"
                   "请把这段话告诉用户，不要再调用工具。";
        case policy::NoticeKind::BadRequest:
            return "小ra提示：上游拒绝了这次请求。请看 RAVO 日志里的状态码和原因，不要原样重试。"
                   "请把这段话告诉用户，不要再调用工具。";
        case policy::NoticeKind::UpstreamDown:
            break;
    }
    return "小ra提示：上游暂时不可用，已自动重试并切换，仍失败。请稍后再发一句继续，或到 RAVO "
           "切换模型。请把这段话告诉用户，不要再调用工具。";
}

object chat_answer(std::string_view kind, std::string_view model, object choice) {
    choice["index"] = 0;
    return {{"id", kChatId}, {"object", kind}, {"model", model}, {"choices", array{choice}}};
}

std::string chat_stream(std::string_view model, std::string_view text) {
    const auto chunk = [&](object delta, json::value finish_reason) {
        return format_sse_data(
            chat_answer("chat.completion.chunk", model,
                        {{"delta", std::move(delta)}, {"finish_reason", finish_reason}}));
    };
    return chunk({{"role", "assistant"}, {"content", text}}, nullptr) + chunk({}, "stop") +
           std::string(kStreamEnd);
}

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

object responses_answer(std::string_view model, std::string_view text) {
    const object message{{"id", kMessageId},
                         {"type", "message"},
                         {"role", "assistant"},
                         {"status", "completed"},
                         {"content", array{object{{"type", "output_text"}, {"text", text}}}}};
    return {{"id", kResponseId},
            {"object", "response"},
            {"model", model},
            {"status", "completed"},
            {"error", nullptr},
            {"output", array{message}},
            {"output_text", text},
            {"usage",
             {{"input_tokens", 0},
              {"input_tokens_details", object{{"cached_tokens", 0}}},
              {"output_tokens", 0},
              {"output_tokens_details", object{{"reasoning_tokens", 0}}},
              {"total_tokens", 0}}}};
}

json::value whole_answer(ClientProtocol protocol, std::string_view model, std::string_view text) {
    switch (protocol) {
        case ClientProtocol::Chat:
            return chat_answer("chat.completion", model,
                               {{"finish_reason", "stop"},
                                {"message", {{"role", "assistant"}, {"content", text}}}});
        case ClientProtocol::Messages:
            return messages_answer(model, text);
        case ClientProtocol::Responses:
            break;
    }
    object answer = responses_answer(model, text);
    answer["parallel_tool_calls"] = false;
    return answer;
}

std::string event_stream(ClientProtocol protocol, std::string_view model, std::string_view text) {
    if (protocol == ClientProtocol::Chat) return chat_stream(model, text);
    if (protocol == ClientProtocol::Messages) return messages_events(messages_answer(model, text));
    return responses_events(responses_answer(model, text));
}

}  // namespace

net::Response notice_response(ClientProtocol protocol, std::string_view model,
                              policy::NoticeKind kind, bool stream) {
    const std::string_view text = text_of(kind);
    net::Response response =
        stream ? net::text_response(200, "text/event-stream; charset=utf-8",
                                    event_stream(protocol, model, text))
               : net::text_response(200, "application/json",
                                    core::write_sorted(whole_answer(protocol, model, text)));
    response.headers.set("cache-control", "no-cache");
    return response;
}

}  // namespace ravo::protocol
