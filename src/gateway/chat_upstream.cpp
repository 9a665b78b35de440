#include "gateway/chat_upstream.hpp"

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/hold.hpp"
#include "gateway/protocol/chat_stream_collector.hpp"

namespace ravo::gateway {
namespace {

// An answer that names neither form is taken for the one that was asked for.
bool is_event_stream(const ProxyRequest& request, const net::Response& answer) {
    const std::string type = core::ascii_lower(answer.headers.get("content-type"));
    return core::contains(type, "event-stream") ||
           (request.wants_stream && !core::contains(type, "json"));
}

// Logins and wrong addresses answer with a web page, which would pass for a stream in which the
// model says nothing. The type alone proves little: some upstreams send events under it.
net::Task<core::Result<net::BodyPtr>> without_page(net::Response answer) {
    if (!core::contains(core::ascii_lower(answer.headers.get("content-type")), "html"))
        co_return std::move(answer.body);
    auto start = co_await answer.body->next();
    if (!start) co_return start.error();
    if (core::trim(*start).starts_with('<')) co_return core::Error{"上游返回的是网页"};
    ChatHold hold;
    hold.pieces.push_back(std::move(*start));
    hold.rest = std::move(answer.body);
    co_return replay_upstream(std::move(hold));
}

std::string_view text_of(ToolMiss decision) {
    switch (decision) {
        case ToolMiss::AskAgain:
            return "当前模型未返回工具调用，再要一次";
        case ToolMiss::TryNext:
            return "当前模型多次未返回工具调用，换下一条";
        case ToolMiss::HandBack:
            return "多次未返回工具调用，交回文本";
    }
    return "";
}

}  // namespace

const Forms kChatForms{protocol::collect_chat_stream, protocol::replay_chat_answer};

net::Task<core::Result<ChatAnswer>> ask_chat(const ProxyRequest& request, const Attempt& attempt,
                                             ChatQuestion question) {
    for (std::uint32_t misses = 1;; ++misses) {
        UpstreamCall call{question.texts, request.method, question.url, Credentials::Bearer,
                          question.body};
        auto answer = co_await ask_upstream(request, attempt, std::move(call));
        if (!answer) co_return answer.error();
        if (!answer->ok()) co_return ChatAnswer(std::move(*answer));
        net::Response response = std::move(answer->response);
        if (!question.offers_tools) co_return ChatAnswer(std::move(response));

        auto holding = is_event_stream(request, response)
                           ? hold_chat_sse(std::move(response.body))
                           : hold_chat_json(std::move(response.body));
        auto hold = co_await holding;
        if (!hold) co_return ChatAnswer(note_broken_answer(request, attempt, hold.error()));
        const bool called_tool = hold->called_tool;
        response.body = replay_upstream(std::move(*hold));
        if (called_tool) co_return ChatAnswer(std::move(response));

        const ToolMiss decision =
            decide_tool_miss({attempt.provider, request.effects.tool_text_retry, attempt.index,
                              attempt.count, misses});
        core::log::warning(text_of(decision), {{"request_id", request.request_id},
                                               {"provider", attempt.provider.name},
                                               {"model", attempt.provider.model_name},
                                               {"try_index", misses}});
        if (decision == ToolMiss::HandBack) co_return ChatAnswer(std::move(response));
        if (decision == ToolMiss::TryNext) co_return ChatAnswer(TryNext{});
    }
}

net::Task<core::Result<net::BodyPtr>> in_wanted_form(const ProxyRequest& request,
                                                     net::Response answer, const Forms& forms) {
    const bool events = is_event_stream(request, answer);
    if (events && request.wants_stream) {
        auto stream = co_await without_page(std::move(answer));
        co_return stream;
    }
    if (events == request.wants_stream) co_return std::move(answer.body);
    const auto text = co_await net::read_all(*answer.body);
    if (!text) co_return text.error();
    auto other = events ? forms.whole(*text) : forms.events(*text);
    if (!other) co_return other.error();
    co_return net::text_body(std::move(*other));
}

}  // namespace ravo::gateway
