#include "gateway/request/proxy.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "gateway/protocol/notice.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {

using namespace std::chrono;
using policy::NoticeKind;
using settings::ProviderConfig;

constexpr policy::Terminal kKeyRefused{NoticeKind::Auth};

namespace {

// With one key of the upstream's pool after the other, as long as it refuses them.
net::Task<core::Result<Outcome>> ask(const ProxyRequest& request, Attempt& upstream,
                                     const AttemptFunction& attempt) {
    for (;;) {
        auto outcome = co_await attempt(upstream);
        auto* failed = outcome ? std::get_if<Failed>(&*outcome) : nullptr;
        if (!failed || failed->failure != policy::FailureClass(kKeyRefused)) {
            settle_forbidden_key(request.state, upstream);
            co_return outcome;
        }
        const Attempt asked = upstream;
        const auto next = draw_next_key(request.state, upstream, failed->refusal.status);
        if (next == AfterRefusal::RequestIsWrong)
            failed->failure = policy::Terminal{NoticeKind::BadRequest};
        if (next != AfterRefusal::AskWithNextKey) co_return outcome;
        count_key_error(request, asked, failed->key_error);
    }
}

}  // namespace

net::Task<core::Result<Reply>> try_upstreams(const ProxyRequest& request, PassRules rules,
                                             const AttemptFunction& attempt) {
    if (request.route.providers.empty()) co_return core::Error{"没有可用模型配置"};

    GatewayState& state = request.state;
    auto upstreams = upstream_attempts(request.route, *request.config,
                                       state.config_store->free_routes(), rules.each_alone);
    if (upstreams.empty()) co_return core::Error{settings::kNoFreeAddress};
    policy::RetryLimits limits = policy::retry_limits(*request.config);
    // While no head has gone out, the agent gets the status of the failure and can wait by itself.
    if (request.asks_for_summary) limits.total = std::min<nanoseconds>(limits.total, 10s);
    policy::RetryBudget budget(limits);
    PassRecord record;
    const ProviderConfig* last = nullptr;
    protocol::Refusal refusal{503, "上游都在冷却期，请稍后再试"};

    for (int pass = 0; pass < kMostPasses; ++pass) {
        record.begin_pass();
        bool asked = false;
        std::optional<nanoseconds> first_to_close;
        for (auto& upstream : upstreams) {
            if (upstream.free_route) record.note_free_route();
            if (const auto left = draw_key(state, upstream)) {
                core::log::warning(
                    "provider 处于熔断冷却期，跳过",
                    {{"request_id", request.request_id}, {"provider", upstream.provider.name}});
                first_to_close = std::min(first_to_close.value_or(*left), *left);
                continue;
            }
            asked = true;
            last = &upstream.provider;
            const auto started = state.clock.steady();
            auto outcome = co_await ask(request, upstream, attempt);
            if (!outcome) co_return outcome.error();
            if (auto* answer = std::get_if<Answered>(&*outcome)) {
                count_answer(request, upstream, started, *answer);
                co_return Reply(std::move(answer->body));
            }
            const auto* failed = std::get_if<Failed>(&*outcome);
            if (!failed) continue;
            count_failure(request, upstream, *failed);
            refusal = failed->refusal;
            if (failed->then == Failed::Then::AskNext) continue;

            if (const auto* terminal = std::get_if<policy::Terminal>(&failed->failure)) {
                if (rules.opens_circuits && *terminal == kKeyRefused) {
                    settle_forbidden_key(state, upstream);
                    state.trip_circuit(circuit_name(upstream));
                }
                count_given_up(request, last);
                co_return give_up(request, terminal->kind, std::move(refusal));
            }
            if (const auto* retryable = std::get_if<policy::Retryable>(&failed->failure))
                record.note(*retryable);
            else
                record.note(std::get<policy::Switch>(failed->failure));
            if (failed->then == Failed::Then::EndPass) break;
        }
        if (!asked && first_to_close && rules.waits_for_circuits)
            record.note_all_open(*first_to_close);
        const bool again =
            co_await record.wait_for_next(pass, budget, state.sleep, request.request_id);
        if (!again) break;
    }
    count_given_up(request, last);
    co_return give_up(request, record.notice_kind(), std::move(refusal));
}

namespace {

net::BodyPtr notice(const ProxyRequest& request, NoticeKind kind) {
    const auto write = [&](protocol::ClientProtocol protocol) {
        return protocol::notice_response(protocol, request.model, kind, request.wants_stream,
                                         request.state.clock)
            .body;
    };
    const auto& response = request.streamed_response;
    if (response && response->is_open())
        return response->tell(write(protocol::ClientProtocol::Chat));
    return write(request.protocol);
}

// For a client that has its head already.
net::BodyPtr late_refusal(const ProxyRequest& request, const protocol::Refusal& refusal) {
    if (!request.wants_stream) return broken_body(core::Error{"上游拒绝了请求"});
    if (request.streamed_response) return net::text_body(request.streamed_response->fail(refusal));
    return net::text_body(protocol::refusal_event(request.protocol, refusal));
}

}  // namespace

Reply give_up(const ProxyRequest& request, NoticeKind kind, protocol::Refusal refusal) {
    refusal.too_long = kind == NoticeKind::ContextTooLong;
    if (!refusal.too_long && !request.asks_for_summary) return Reply(notice(request, kind));
    if (refusal.too_long) refusal.status = 400;
    if (refusal.status < 400) refusal.status = 502;
    return {protocol::refusal_response(request.protocol, refusal), late_refusal(request, refusal)};
}

}  // namespace ravo::gateway
