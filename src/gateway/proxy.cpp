#include "gateway/proxy.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/client_check.hpp"
#include "gateway/hold.hpp"
#include "gateway/protocol/model_rewriter.hpp"
#include "gateway/protocol/tool_calls.hpp"
#include "gateway/protocol/usage_meter.hpp"
#include "net/client.hpp"

namespace ravo::gateway {

namespace log = core::log;
using namespace std::chrono;
using policy::NoticeKind;
using settings::ProviderConfig;

namespace {

constexpr std::size_t kLongestError = 64 * 1024;  // more is not worth reading

// The request ends without an answer.
net::BodyPtr give_up(const ProxyRequest& request, const ProviderConfig* last, NoticeKind kind) {
    const auto& state = request.state;
    const std::string provider(last ? last->name : policy::kNoProvider);
    const std::string model(last ? last->model_name : policy::kNoModel);
    const std::string& client = request.client_name;
    const auto latency = milliseconds_since(state.clock, request.started);
    log::warning("inbound request failed (non-2xx upstream)", {{"request_id", request.request_id},
                                                               {"client", client},
                                                               {"provider", provider},
                                                               {"model", model},
                                                               {"path", request.path},
                                                               {"latency_ms", latency}});
    request.state.stats.record({client, provider, model, request.path, latency, false});
    return notice(request, kind);
}

void note_key_attempt(const ProxyRequest& request, const ProviderConfig& provider) {
    log::info("upstream key selected", {{"request_id", request.request_id},
                                        {"provider_id", provider.id},
                                        {"model", provider.model_name},
                                        {"key", core::mask_secret(core::trim(provider.api_key))}});
    request.state.key_pools.count([&](auto& file) {
        return policy::record_request(file.pools, provider.id, provider.api_key);
    });
}

auto charger(const ProxyRequest& request, const Attempt& attempt) {
    return [&state = request.state, label = request.client_name, client = request.client,
            provider = attempt.provider.name, provider_id = attempt.provider.id,
            key = attempt.provider.api_key](const core::TokenUsage& usage) {
        state.stats.record_tokens_attributed(usage, label, provider);
        const std::uint64_t tokens = usage.input + usage.output;
        state.key_pools.count([&](auto& file) {
            return policy::record_tokens(file.pools, provider_id, key, tokens);
        });
        if (!client) return;
        state.client_keys.count([&](auto& file) {
            return policy::record_tokens(file.keys, client->client_key, client->client_label,
                                         client->client_ip, tokens, state.clock.utc());
        });
    };
}

}  // namespace

std::uint64_t milliseconds_since(const core::Clock& clock, core::SteadyTime start) {
    return duration_cast<milliseconds>(clock.steady() - start).count();
}

void prepare(ProxyRequest& request) {
    const json::value& body = request.body.json();
    request.model = protocol::client_visible_model(body);
    request.wants_stream = core::is_true(core::find(&body, "stream"));
    request.declares_tools = protocol::request_declares_tools(body);
    const std::string& client = request.client_name;
    request.is_codex = request.protocol == protocol::ClientProtocol::Responses ||
                       core::equal_ignoring_case(client, "codex");
    request.effects = request_rule_effects(request.state, {client, request.is_codex});
    request.route = request_route(request.state, *request.config, request.model);
    request.started = request.state.clock.steady();
}

std::optional<std::uint64_t> default_max_tokens(const ProxyRequest& request) {
    constexpr std::uint64_t kForCodex = 32768;
    const auto& effects = request.effects;
    if (effects.default_max_tokens || !request.is_codex || effects.codex_max_tokens_disabled)
        return effects.default_max_tokens;
    return kForCodex;
}

net::Task<core::Result<net::BodyPtr>> try_upstreams(const ProxyRequest& request, PassRules rules,
                                                    const AttemptFunction& attempt) {
    if (request.route.providers.empty()) co_return core::Error{"没有可用模型配置"};

    GatewayState& state = request.state;
    auto upstreams = upstream_attempts(request.route, *request.config,
                                       state.config_store->free_routes(), rules.each_alone);
    policy::RetryBudget budget(policy::retry_limits(*request.config));
    PassRecord record;
    const ProviderConfig* last = nullptr;

    for (int pass = 0; pass < kMostPasses; ++pass) {
        record.begin_pass();
        bool asked = false;
        std::optional<nanoseconds> first_to_close;
        for (auto& upstream : upstreams) {
            if (upstream.free_route) record.note_free_route();
            if (const auto left = state.circuit_remaining(upstream.route_key)) {
                log::warning(
                    "provider 处于熔断冷却期，跳过",
                    {{"request_id", request.request_id}, {"provider", upstream.provider.name}});
                first_to_close = std::min(first_to_close.value_or(*left), *left);
                continue;
            }
            asked = true;
            last = &upstream.provider;
            draw_key(state, upstream);
            auto outcome = co_await attempt(upstream);
            if (!outcome) co_return outcome.error();
            if (auto* answer = std::get_if<net::BodyPtr>(&*outcome)) co_return std::move(*answer);
            const auto* failed = std::get_if<Failed>(&*outcome);
            if (!failed) continue;

            if (const auto* terminal = std::get_if<policy::Terminal>(&failed->failure)) {
                if (rules.opens_circuits && terminal->kind == NoticeKind::Auth)
                    state.trip_circuit(upstream.route_key);
                co_return give_up(request, last, terminal->kind);
            }
            if (const auto* retryable = std::get_if<policy::Retryable>(&failed->failure))
                record.note(*retryable);
            else
                record.note(policy::Switch{});
            if (failed->ends_pass) break;
        }
        if (!asked && first_to_close && rules.waits_for_circuits)
            record.note_all_open(*first_to_close);
        const bool again =
            co_await record.wait_for_next(pass, budget, state.sleep, request.request_id);
        if (!again) break;
    }
    co_return give_up(request, last, record.notice_kind());
}

net::Task<core::Result<UpstreamAnswer>> ask_upstream(const ProxyRequest& request,
                                                     const Attempt& attempt, UpstreamCall call) {
    const ProviderConfig& provider = attempt.provider;
    auto headers = copy_forward_headers(request.headers, provider.api_key, call.credentials,
                                        request.effects, request.request_id);
    if (!headers) co_return headers.error();
    log::info(call.texts.sending, {{"request_id", request.request_id},
                                   {"provider", provider.name},
                                   {"model", provider.model_name},
                                   {"path", request.path},
                                   {"target_url", call.url.substr(0, call.url.find('?'))},
                                   {"attempt", attempt.index},
                                   {"mode", call.texts.mode}});

    net::Call upstream(call.method, std::move(call.url), std::move(*headers));
    upstream.body = std::move(call.body);
    if (attempt.has_key()) note_key_attempt(request, provider);
    auto response = co_await net::send(std::move(upstream));

    UpstreamAnswer answer;
    if (!response) {
        answer.error = core::mask_secret_in(response.error().message, provider.api_key);
        log::warning(call.texts.no_answer, {{"request_id", request.request_id},
                                            {"provider", provider.name},
                                            {"error", answer.error}});
        co_return answer;
    }
    answer.status = response->status;
    answer.retry_after = readable_header(response->headers, "retry-after").value_or("");
    if (answer.ok()) {
        answer.response = std::move(*response);
        co_return answer;
    }
    const std::string error = co_await net::read_beginning(*response->body, kLongestError);
    answer.error = core::mask_secret_in(core::to_utf8(error), provider.api_key);
    log::warning(call.texts.refused, {{"request_id", request.request_id},
                                      {"provider", provider.name},
                                      {"model", provider.model_name},
                                      {"status", answer.status},
                                      {"body", answer.error}});
    co_return answer;
}

std::string UpstreamAnswer::failure() const {
    return status == 0 ? error : fmt::format("HTTP {} {}", status, error);
}

Failed note_failure(const ProxyRequest& request, const Attempt& attempt,
                    const UpstreamAnswer& answer, std::string_view member_error) {
    policy::FailureClass failure = policy::kNoAnswer;
    if (answer.status != 0)
        failure = policy::classify_http({answer.status, answer.error, answer.retry_after,
                                         attempt.has_key(), attempt.free_route},
                                        request.state.clock);
    note_key_error(request, attempt, answer);
    note_member_failure(request, attempt,
                        member_error.empty() ? policy::describe(failure) : member_error);
    return {failure};
}

void note_key_error(const ProxyRequest& request, const Attempt& attempt,
                    const UpstreamAnswer& answer) {
    if (!attempt.has_key()) return;
    request.state.key_pools.count([&](auto& file) {
        return policy::record_error(file.pools, attempt.provider.id, attempt.provider.api_key,
                                    answer.failure());
    });
}

void note_member_failure(const ProxyRequest& request, const Attempt& attempt,
                         std::string_view error) {
    if (!request.route.box_id) return;
    const auto member =
        policy::member_key(*request.route.box_id, attempt.provider.id, attempt.provider.model_name);
    const auto now = request.state.clock.steady();
    request.state.strategy_runtime.write([&](policy::StrategyRuntime& runtime) {
        runtime.record_failure(member, error, request.route.cooldown_ms, now);
    });
}

Failed note_broken_answer(const ProxyRequest& request, const Attempt& attempt,
                          const core::Error& error, const policy::FailureClass& meaning) {
    log::warning("读取上游回复失败", {{"request_id", request.request_id},
                                      {"provider", attempt.provider.name},
                                      {"error", error.message}});
    note_member_failure(request, attempt, policy::describe(meaning));
    return {meaning};
}

void note_success(const ProxyRequest& request, const Attempt& attempt, std::string_view mode,
                  core::SteadyTime attempt_started) {
    GatewayState& state = request.state;
    const ProviderConfig& provider = attempt.provider;
    state.reset_circuit(attempt.route_key);
    if (request.route.box_id) {
        const auto member =
            policy::member_key(*request.route.box_id, provider.id, provider.model_name);
        const auto latency = milliseconds_since(state.clock, attempt_started);
        state.strategy_runtime.write(
            [&](policy::StrategyRuntime& runtime) { runtime.record_success(member, latency); });
    }

    const std::string& client = request.client_name;
    const bool failover = attempt.position != 0;
    const auto latency = milliseconds_since(state.clock, request.started);
    log::info("inbound request ok", {{"request_id", request.request_id},
                                     {"client", client},
                                     {"provider", provider.name},
                                     {"model", provider.model_name},
                                     {"path", request.path},
                                     {"failover", failover},
                                     {"latency_ms", latency}});
    ProxyHit hit{provider.id,       provider.name,     request.path, client,
                 std::string(mode), state.clock.utc(), failover,     request.workspace_rules};
    state.last_hit.write([&](auto& last) { last = std::move(hit); });
    state.stats.record({client, provider.name, provider.model_name, request.path, latency, true});
}

net::BodyPtr charge(const ProxyRequest& request, const Attempt& attempt, net::BodyPtr answer) {
    return tap_usage(std::move(answer), request.wants_stream ? "text/event-stream" : "",
                     request.request_id, charger(request, attempt));
}

void charge(const ProxyRequest& request, const Attempt& attempt, std::string_view answer) {
    protocol::UsageMeter meter("", request.request_id);
    meter.push(answer);
    if (meter.finish()) charger(request, attempt)(meter.total());
}

net::BodyPtr notice(const ProxyRequest& request, NoticeKind kind) {
    return protocol::notice_response(request.protocol, request.model, kind, request.wants_stream)
        .body;
}

}  // namespace ravo::gateway
