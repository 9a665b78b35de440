#include "free/connectivity_probe.hpp"

#include "core/log.hpp"
#include "core/text.hpp"
#include "core/token_usage.hpp"
#include "gateway/forward.hpp"
#include "gateway/policy/error_hint.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "net/client.hpp"

namespace ravo::free_models {

using namespace std::chrono;
using settings::ProviderConfig;
using settings::ProviderProtocol;

namespace {

constexpr auto kTimeLimit = 30s;

ProbeReport failure(std::uint64_t latency_ms, std::string_view error) {
    constexpr std::size_t kLongestError = 300;
    ProbeReport report;
    report.latency_ms = latency_ms;
    report.error = core::shorten(core::trim(error), kLongestError);
    return report;
}

net::Call question(const ProviderConfig& provider, ProviderProtocol protocol,
                   net::Headers headers) {
    json::object body{
        {"model", provider.model_name},
        {"messages", json::array{json::object{{"role", "user"}, {"content", "直接回复我在"}}}},
        {"max_tokens", 64}};
    std::string url;
    if (protocol == ProviderProtocol::Anthropic) {
        url = policy::build_target_url(provider.base_url, "v1/messages");
    } else {
        url = policy::chat_target(provider, "v1/chat/completions");
        body["stream"] = false;
    }
    headers.set("content-type", "application/json");
    return {"POST", std::move(url), std::move(headers), core::write_sorted(body), kTimeLimit};
}

struct Probe {
    int status = 0;  // 0: no answer
    ProbeReport report;
};

net::Task<Probe> probe(const ProviderConfig& provider, ProviderProtocol protocol,
                       const core::Clock& clock) {
    const bool anthropic = protocol == ProviderProtocol::Anthropic;
    const auto credentials =
        anthropic ? gateway::Credentials::AnthropicKey : gateway::Credentials::Bearer;
    auto headers = gateway::copy_forward_headers({}, provider.api_key, credentials, {}, {});
    if (!headers) co_return Probe{0, failure(0, headers.error().message)};

    const auto start = clock.steady();
    const auto elapsed_ms = [&]() -> std::uint64_t {
        return duration_cast<milliseconds>(clock.steady() - start).count();
    };
    auto answer = co_await net::send(question(provider, protocol, std::move(*headers)));
    if (!answer)
        co_return Probe{0, failure(elapsed_ms(), policy::classify_request_error(answer.error()))};

    // Whoever sent a status has answered, even if the rest never comes.
    const auto body = co_await net::read_all(*answer->body);
    const std::uint64_t latency_ms = elapsed_ms();
    const int status = answer->status;
    const std::string text = core::to_utf8(body ? *body : "");
    if (status >= 200 && status <= 299)
        co_return Probe{status, report_from_body(text, protocol, latency_ms)};

    const std::string error = core::mask_secret_in(text, provider.api_key);
    core::log::warning(anthropic ? "probe_anthropic failed" : "probe_openai failed",
                       {{"provider", provider.name}, {"status", status}, {"body", error}});
    co_return Probe{status, failure(latency_ms, policy::classify_http_error(status, error))};
}

// What the model says; what it thinks when it came no further.
std::string reply_in(const json::value& answer, bool anthropic) {
    if (anthropic) return protocol::content_value_to_text(core::find(&answer, "content"));
    const auto* message = core::find(protocol::first_choice(answer), "message");
    const std::string text = protocol::content_value_to_text(core::find(message, "content"));
    return core::trim(text).empty() ? std::string(protocol::reasoning_text(message)) : text;
}

}  // namespace

net::Task<ProbeReport> probe_llm_connectivity(ProviderConfig provider,
                                              const settings::FreeRoutes& free_routes,
                                              const core::Clock& clock) {
    free_routes.apply_route(provider);
    const Probe own = co_await probe(provider, provider.protocol, clock);
    if (provider.protocol == ProviderProtocol::Anthropic && own.status == 404) {
        const Probe chat = co_await probe(provider, ProviderProtocol::OpenAi, clock);
        if (chat.report.ok)
            co_return failure(own.report.latency_ms,
                              "上游无 Anthropic /v1/messages（404），但 OpenAI chat 可用。"
                              "请将协议改为 OpenAI Compatible");
    }
    co_return own.report;
}

ProbeReport report_from_body(std::string_view body, ProviderProtocol protocol,
                             std::uint64_t latency_ms) {
    const auto answer = core::parse_json(body);
    if (!answer) return failure(latency_ms, "响应不是合法 JSON：" + answer.error().message);
    const std::string text = reply_in(*answer, protocol == ProviderProtocol::Anthropic);
    const std::string_view reply = core::trim(text);
    if (reply.empty()) return failure(latency_ms, "上游返回 2xx，但没有可读的回复内容");

    ProbeReport report;
    report.ok = true;
    report.reply = reply;
    report.latency_ms = latency_ms;
    if (const auto usage = core::extract_usage_from_json(*answer))
        report.completion_tokens = usage->output;
    if (report.completion_tokens == 0) {
        report.completion_tokens = (core::count_characters(reply) + 3) / 4;
        report.estimated = true;
    }
    if (latency_ms > 0)
        report.tokens_per_sec = double(report.completion_tokens) / (double(latency_ms) / 1000);
    return report;
}

net::Task<ProviderTestOutcome> test_provider(ProviderConfig provider,
                                             const settings::FreeRoutes& free_routes,
                                             const core::Clock& clock) {
    ProviderTestOutcome outcome;
    outcome.report = co_await probe_llm_connectivity(provider, free_routes, clock);
    outcome.status = outcome.report.ok ? settings::ProviderStatus::Available
                                       : settings::ProviderStatus::Unavailable;
    if (!outcome.report.ok)
        core::log::warning("provider test failed",
                           {{"provider", provider.id}, {"error", *outcome.report.error}});
    co_return outcome;
}

}  // namespace ravo::free_models
