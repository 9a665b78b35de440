#include "gateway/upstream/complete_chat.hpp"

#include "core/log.hpp"
#include "gateway/upstream/hold_chat.hpp"

namespace ravo::gateway {
namespace {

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

net::Task<std::optional<UpstreamAnswer>> complete_chat(const ProxyRequest& request,
                                                       const Attempt& attempt,
                                                       ChatQuestion question) {
    ChatCall call(request, attempt, std::move(question));
    for (std::uint32_t misses = 1;; ++misses) {
        auto answer = co_await call.send();
        if (!answer.ok() || !call.offers_tools()) co_return answer;

        ToolMiss decision = decide_tool_miss({attempt.provider, request.effects.tool_text_retry,
                                              attempt.index, attempt.count, misses});
        const auto tell = [misses, id = request.request_id, name = attempt.provider.name,
                           model = attempt.provider.model_name](ToolMiss decision) {
            core::log::warning(
                text_of(decision),
                {{"request_id", id}, {"provider", name}, {"model", model}, {"try_index", misses}});
        };
        net::BodyPtr& body = answer.response.body;
        // The client gets the last try in any case, so nothing is held back.
        if (decision == ToolMiss::HandBack && answer.is_events && request.wants_stream) {
            body = watch_for_tools(std::move(body), [tell] { tell(ToolMiss::HandBack); });
            co_return answer;
        }
        auto holding =
            answer.is_events ? hold_chat_sse(std::move(body)) : hold_chat_json(std::move(body));
        auto held = co_await holding;
        if (!held) {
            answer.failure = broken_answer(request, attempt, held.error());
            co_return answer;
        }
        body = std::move(held->answer);
        if (held->called_tool) co_return answer;
        if (decision == ToolMiss::AskAgain && !retry_budget(request).is_left())
            decision = ToolMiss::HandBack;
        tell(decision);
        if (decision == ToolMiss::HandBack) co_return answer;
        if (decision == ToolMiss::TryNext) co_return std::nullopt;
    }
}

}  // namespace ravo::gateway
