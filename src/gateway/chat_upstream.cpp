#include "gateway/chat_upstream.hpp"

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/bodies.hpp"
#include "gateway/hold_chat.hpp"
#include "gateway/protocol/chat_stream_collector.hpp"

namespace ravo::gateway {
namespace {

bool is_called_events(const net::Response& answer) {
    return core::contains(core::ascii_lower(answer.headers.get("content-type")), "event-stream");
}

// Reads on until the answer says something and puts everything back. Empty when it says nothing.
net::Task<core::Result<std::string>> first_character(net::BodyPtr& answer) {
    std::vector<std::string> read;
    std::string first;
    while (first.empty()) {
        auto piece = co_await answer->next();
        if (!piece) co_return piece.error();
        if (piece->empty()) break;
        first = core::trim(*piece).substr(0, 1);
        read.push_back(std::move(*piece));
    }
    answer = replay(std::move(read), std::move(answer));
    co_return first;
}

// Some upstreams send events under any type or none. But JSON may come under any type too, and
// logins and wrong addresses answer with a web page, which would pass for a stream in which the
// model says nothing.
net::Task<core::Result<bool>> sends_events(const ProxyRequest& request, net::Response& answer) {
    if (is_called_events(answer) || !request.wants_stream) co_return is_called_events(answer);
    const auto first = co_await first_character(answer.body);
    if (!first) co_return first.error();
    co_return !first->empty() && !core::contains("{[<", *first);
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
        if (!answer->ok() || !question.offers_tools) co_return ChatAnswer(std::move(*answer));

        const auto events = co_await sends_events(request, answer->response);
        if (!events) co_return ChatAnswer(broken_answer(request, attempt, events.error()));
        net::BodyPtr& body = answer->response.body;
        auto holding = *events ? hold_chat_sse(std::move(body)) : hold_chat_json(std::move(body));
        auto held = co_await holding;
        if (!held) co_return ChatAnswer(broken_answer(request, attempt, held.error()));
        body = std::move(held->answer);
        if (held->called_tool) co_return ChatAnswer(std::move(*answer));

        const ToolMiss decision =
            decide_tool_miss({attempt.provider, request.effects.tool_text_retry, attempt.index,
                              attempt.count, misses});
        core::log::warning(text_of(decision), {{"request_id", request.request_id},
                                               {"provider", attempt.provider.name},
                                               {"model", attempt.provider.model_name},
                                               {"try_index", misses}});
        if (decision == ToolMiss::HandBack) co_return ChatAnswer(std::move(*answer));
        if (decision == ToolMiss::TryNext) co_return ChatAnswer(TryNext{});
    }
}

net::Task<core::Result<net::BodyPtr>> in_wanted_form(const ProxyRequest& request,
                                                     net::Response answer, const Forms& forms) {
    const auto events = co_await sends_events(request, answer);
    if (!events) co_return events.error();
    if (*events == request.wants_stream) co_return std::move(answer.body);
    const auto text = co_await net::read_all(*answer.body);
    if (!text) co_return text.error();
    auto other = *events ? forms.whole(*text) : forms.events(*text);
    if (!other) co_return other.error();
    co_return net::text_body(std::move(*other));
}

}  // namespace ravo::gateway
