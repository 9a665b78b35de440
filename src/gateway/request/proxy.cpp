#include "gateway/request/proxy.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "gateway/protocol/notice.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {

using namespace std::chrono;
using policy::NoticeKind;
using settings::ProviderConfig;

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
            if (const auto left = state.circuit_remaining(upstream.route_key)) {
                core::log::warning(
                    "provider 处于熔断冷却期，跳过",
                    {{"request_id", request.request_id}, {"provider", upstream.provider.name}});
                first_to_close = std::min(first_to_close.value_or(*left), *left);
                continue;
            }
            asked = true;
            last = &upstream.provider;
            draw_key(state, upstream);
            const auto started = state.clock.steady();
            auto outcome = co_await attempt(upstream);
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
                if (rules.opens_circuits && terminal->kind == NoticeKind::Auth)
                    state.trip_circuit(upstream.route_key);
                count_given_up(request, last);
                co_return give_up(request, terminal->kind, std::move(refusal));
            }
            if (const auto* retryable = std::get_if<policy::Retryable>(&failed->failure))
                record.note(*retryable);
            else
                record.note(policy::Switch{});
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
