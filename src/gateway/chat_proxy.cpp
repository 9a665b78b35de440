#include "gateway/chat_proxy.hpp"

#include "core/text.hpp"
#include "gateway/chat_upstream.hpp"
#include "gateway/hold.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/protocol/model_rewriter.hpp"

namespace ravo::gateway {
namespace {

constexpr CallTexts kTexts{"openai_direct", "proxying request", "provider request error",
                           "provider returned error"};

std::string body_for(const ProxyRequest& request, const Attempt& attempt) {
    protocol::RequestEdit body(request.body);
    apply_rule_body_fields(body, request.effects, request.request_id);
    protocol::rewrite_model(body, attempt.provider.model_name, default_max_tokens(request),
                            request.request_id);
    return body.text();
}

// The client's own name for the model, whatever the upstream calls it.
net::BodyPtr rename_model(net::BodyPtr body, const std::string& model) {
    auto rewriter = std::make_shared<protocol::ModelRewriter>(model);
    return convert(std::move(body),
                   {[rewriter](std::string_view piece) { return rewriter->push(piece); },
                    [rewriter](const core::Error* broken) -> core::Result<std::string> {
                        if (broken) return *broken;
                        return rewriter->finish();
                    }});
}

// Sound, pictures and files name no model. They come without events, so whoever looked for one
// would keep them back until their end.
bool may_name_model(const net::Response& answer) {
    const std::string type = core::ascii_lower(answer.headers.get("content-type"));
    return type.empty() || core::contains_any(type, {"json", "text"});
}

net::Task<core::Result<Outcome>> ask(const ProxyRequest& request, const Attempt& attempt) {
    const auto started = request.state.clock.steady();
    ChatQuestion question{kTexts,
                          policy::chat_target(attempt.provider, request.path, request.query),
                          net::share(body_for(request, attempt)), request.declares_tools};
    auto answer = co_await ask_chat(request, attempt, std::move(question));
    if (!answer) co_return answer.error();
    if (const auto* refused = std::get_if<UpstreamAnswer>(&*answer))
        co_return Outcome(note_failure(request, attempt, *refused));
    if (const auto* failed = std::get_if<Failed>(&*answer)) co_return Outcome(*failed);
    if (std::holds_alternative<TryNext>(*answer)) co_return Outcome(TryNext{});

    auto response = std::move(std::get<net::Response>(*answer));
    const bool is_chat = request.path.ends_with("chat/completions");
    if (is_chat) {
        auto body = co_await in_wanted_form(request, std::move(response));
        if (!body) co_return Outcome(note_broken_answer(request, attempt, body.error()));
        response.body = std::move(*body);
    }
    note_success(request, attempt, kTexts.mode, started);
    auto relayed = charge(request, attempt, std::move(response.body));
    if (!is_chat && !may_name_model(response)) co_return Outcome(std::move(relayed));
    co_return Outcome(rename_model(std::move(relayed), request.model));
}

}  // namespace

net::Task<core::Result<net::BodyPtr>> proxy_chat_upstream(const ProxyRequest& request) {
    const PassRules rules{.opens_circuits = true, .waits_for_circuits = true};
    const AttemptFunction attempt = [&](const Attempt& upstream) { return ask(request, upstream); };
    auto answer = co_await try_upstreams(request, rules, attempt);
    co_return answer;
}

}  // namespace ravo::gateway
