#include "gateway/chat_proxy.hpp"

#include "core/text.hpp"
#include "gateway/answer_forms.hpp"
#include "gateway/bodies.hpp"
#include "gateway/chat_body.hpp"
#include "gateway/chat_upstream.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/protocol/model_rewriter.hpp"

namespace ravo::gateway {
namespace {

constexpr CallTexts kTexts{"openai_direct", "proxying request", "provider request error",
                           "provider returned error"};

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

net::Task<core::Result<Outcome>> ask(const ProxyRequest& request, const Attempt& attempt) {
    ChatQuestion question{
        kTexts, policy::chat_target(attempt.provider, request.path, request.query),
        [&](const protocol::ChatWay& way) {
            return ChatBody{finish_chat_body(request, attempt.provider, request.body, way),
                            request.declares_tools};
        }};
    auto asked = co_await ask_chat(request, attempt, std::move(question));
    if (!asked) co_return asked.error();
    if (const auto* failed = std::get_if<Failed>(&*asked)) co_return Outcome(*failed);
    if (std::holds_alternative<TryNext>(*asked)) co_return Outcome(TryNext{});
    auto& answer = std::get<UpstreamAnswer>(*asked);
    if (!answer.ok()) co_return Outcome(failure_of(request, attempt, answer));

    auto body = co_await in_wanted_form(request, answer);
    if (!body) co_return Outcome(broken_answer(request, attempt, body.error()));
    Answered answered{rename_model(std::move(*body), request.model), answer.mode, answer.report};
    co_return Outcome(std::move(answered));
}

// ---- Other paths

// Sound, pictures and files name no model. They come without events, so whoever looked for one
// would keep them back until their end.
bool may_name_model(const net::Response& answer) {
    const std::string type = core::ascii_lower(answer.headers.get("content-type"));
    return type.empty() || core::contains_any(type, {"json", "text"});
}

net::Task<core::Result<Outcome>> relay(const ProxyRequest& request, const Attempt& attempt) {
    UpstreamCall call{kTexts, request.method,
                      policy::chat_target(attempt.provider, request.path, request.query),
                      Credentials::Bearer,
                      net::share(finish_chat_body(request, attempt.provider, request.body, {}))};
    auto answer = co_await ask_upstream(request, attempt, std::move(call));
    if (!answer) co_return answer.error();
    if (!answer->ok()) co_return Outcome(failure_of(request, attempt, *answer));
    Answered answered{std::move(answer->response.body), answer->mode, answer->report};
    if (may_name_model(answer->response))
        answered.body = rename_model(std::move(answered.body), request.model);
    co_return Outcome(std::move(answered));
}

}  // namespace

net::Task<core::Result<net::BodyPtr>> proxy_chat_upstream(const ProxyRequest& request) {
    const PassRules rules{.opens_circuits = true, .waits_for_circuits = true};
    const bool is_chat = request.path.ends_with("chat/completions");
    const AttemptFunction attempt = [&](const Attempt& upstream) {
        return is_chat ? ask(request, upstream) : relay(request, upstream);
    };
    auto answer = co_await try_upstreams(request, rules, attempt);
    co_return answer;
}

}  // namespace ravo::gateway
