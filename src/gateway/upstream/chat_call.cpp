#include "gateway/upstream/chat_call.hpp"

#include "core/log.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/protocol/chat_answer.hpp"
#include "gateway/protocol/chat_request.hpp"
#include "gateway/request/bodies.hpp"
#include "gateway/upstream/answer_forms.hpp"
#include "settings/provider_catalog.hpp"

namespace ravo::gateway {
namespace {

using protocol::ChatWay;
using settings::ProviderConfig;

constexpr CallTexts kMessages{"messages_adapter", "proxying chat request as anthropic messages",
                              "chat as messages request error", "chat as messages upstream error"};

constexpr std::string_view kEndpoint = "chat";

ChatWay usual_way(const ProviderConfig& provider) {
    ChatWay way;
    const auto* vendor = settings::vendor_of(provider);
    if (vendor && vendor->wants_thoughts_back) way.thoughts = ChatWay::Thoughts::WithCalls;
    return way;
}

bool has_no_chat(const ProviderConfig& provider, const UpstreamAnswer& answer) {
    return provider.protocol == settings::ProviderProtocol::Anthropic &&
           (answer.status == 404 || answer.status == 405);
}

}  // namespace

ChatCall::ChatCall(const ProxyRequest& request, const Attempt& attempt, ChatQuestion question)
    : request_(request),
      attempt_(attempt),
      question_(std::move(question)),
      mending_(request, attempt) {
    write(request.state.learned_way(attempt.provider, kEndpoint)
              .value_or(usual_way(attempt.provider)));
}

void ChatCall::write(const ChatWay& way) {
    ChatBody body = question_.write(way);
    way_ = way;
    offers_tools_ = body.offers_tools;
    if (way.as_messages) body.text = write_messages(std::move(body.text));
    body_ = net::share(std::move(body.text));
}

std::string ChatCall::write_messages(std::string chat_text) {
    const protocol::RequestBody chat(std::move(chat_text));
    wants_usage_ = core::is_true(core::find(&chat.json(), "stream_options", "include_usage"));
    const protocol::RequestBody messages(
        json::value(protocol::chat_to_messages(chat.json(), way_.keeps_thoughts())));
    protocol::RequestEdit edit(messages);
    apply_rule_body_fields(edit, request_.effects, request_.request_id);
    return edit.text();
}

net::Task<core::Result<UpstreamAnswer>> ChatCall::ask() {
    const ChatWay first = way_;
    const Mending::Rewrite rewrite = [this](const ChatWay& way) {
        const net::SharedText before = body_;
        write(way);
        return *body_ != *before;
    };
    for (;;) {
        auto answer = co_await ask_once();
        if (!answer) co_return answer;
        if (answer->ok()) {
            if (way_ != first) request_.state.learn_way(attempt_.provider, kEndpoint, way_);
            co_return answer;
        }
        if (!way_.as_messages && has_no_chat(attempt_.provider, *answer)) {
            core::log::warning(
                "chat/completions 不支持, fallback to anthropic messages",
                {{"request_id", request_.request_id}, {"provider", attempt_.provider.name}});
            ChatWay messages = way_;
            messages.as_messages = true;
            messages.thoughts = ChatWay::Thoughts::WithCalls;
            write(messages);
            continue;
        }
        if (!mending_.mend(*answer, way_, rewrite)) co_return answer;
    }
}

net::Task<core::Result<UpstreamAnswer>> ChatCall::ask_once() {
    if (way_.as_messages) {
        auto answer = co_await ask_as_messages();
        co_return answer;
    }
    UpstreamCall call{question_.texts,     request_.method, question_.url,
                      Credentials::Bearer, body_,           question_.accepted};
    auto answer = co_await ask_upstream(request_, attempt_, std::move(call));
    co_return answer;
}

net::Task<core::Result<UpstreamAnswer>> ChatCall::ask_as_messages() {
    UpstreamCall call{kMessages,
                      "POST",
                      policy::build_target_url(attempt_.provider.base_url, "v1/messages"),
                      Credentials::AnthropicItself,
                      body_,
                      question_.accepted};
    auto answer = co_await ask_upstream(request_, attempt_, std::move(call));
    if (!answer || !answer->ok()) co_return answer;

    const auto useless = [&](const core::Error& error) {
        UpstreamAnswer nothing;
        nothing.error = error.message;
        return nothing;
    };
    auto body = co_await in_wanted_form(request_, *answer, kMessagesForms);
    if (!body) co_return useless(body.error());
    answer->is_events = request_.wants_stream;
    if (request_.wants_stream) {
        const auto stream =
            std::make_shared<protocol::ChatStream>(wants_usage_, request_.state.clock);
        answer->response.body = convert(
            std::move(*body), {[stream](std::string_view piece) { return stream->feed(piece); },
                               [stream](const core::Error* broken) -> core::Result<std::string> {
                                   if (broken) return *broken;
                                   return stream->finish();
                               }});
        co_return answer;
    }
    const auto text = co_await net::read_all(**body);
    if (!text) co_return useless(text.error());
    auto converted = protocol::messages_json_to_chat_body(*text, request_.state.clock);
    if (!converted) co_return useless(converted.error());
    answer->response.body = net::text_body(std::move(*converted));
    co_return answer;
}

}  // namespace ravo::gateway
