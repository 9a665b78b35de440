#include "free/connectivity_probe.hpp"

#include "core/log.hpp"
#include "core/text.hpp"
#include "core/token_usage.hpp"
#include "free/ask.hpp"
#include "gateway/policy/error_hint.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/protocol/chat_json.hpp"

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

ProbeReport failure(std::uint64_t latency_ms, const policy::Failure& why) {
    ProbeReport report = failure(latency_ms, policy::explain(why));
    report.may_pass = std::holds_alternative<policy::Retryable>(policy::classify(why));
    return report;
}

// Returns the upstream's own error message, unless `told` already contains it.
std::optional<std::string> own_words(std::string_view body, std::string_view told) {
    const auto answer = core::parse_json(body);
    const auto words = answer ? protocol::upstream_error(*answer) : std::nullopt;
    if (!words || words->empty() || core::contains(told, *words)) return std::nullopt;
    return policy::truncate_body(*words);
}

struct Probe {
    int status = 0;  // 0: no answer
    ProbeReport report;
};

net::Task<Probe> probe(const ProviderConfig& provider, ProviderProtocol protocol,
                       const core::Clock& clock) {
    const bool anthropic = protocol == ProviderProtocol::Anthropic;
    json::object question{
        {"messages", json::array{json::object{{"role", "user"}, {"content", "直接回复我在"}}}},
        {"max_tokens", 64}};
    if (!anthropic) question["stream"] = false;
    const auto start = clock.steady();
    const auto reply = co_await ask(provider, protocol, std::move(question), kTimeLimit, clock);
    const auto latency = clock.steady() - (reply ? reply->asked : start);
    const std::uint64_t latency_ms = duration_cast<milliseconds>(latency).count();
    if (!reply) co_return Probe{0, failure(latency_ms, policy::failure_of(reply.error()))};
    const auto masked = [&](std::string text) {
        return core::mask_secret_in(std::move(text), provider.api_key);
    };
    if (reply->ok()) {
        ProbeReport report = report_from_body(reply->text, protocol, latency_ms);
        if (report.error) report.error = masked(*report.error);
        co_return Probe{reply->status, std::move(report)};
    }
    const std::string error = masked(reply->text);
    core::log::warning(anthropic ? "probe_anthropic failed" : "probe_openai failed",
                       {{"provider", provider.name}, {"status", reply->status}, {"body", error}});
    Probe refused{reply->status, failure(latency_ms, policy::failure_of(reply->status, error))};
    refused.report.reply = own_words(error, *refused.report.error);
    co_return refused;
}

// Returns the text of the answer, or the model's thoughts when there is no other text.
std::string reply_in(const json::value& answer, bool anthropic) {
    if (anthropic) return protocol::content_value_to_text(core::find(&answer, "content"));
    const auto* message = core::find(protocol::first_choice(answer), "message");
    const std::string text = protocol::content_value_to_text(core::find(message, "content"));
    return core::trim(text).empty() ? std::string(protocol::reasoning_text(message)) : text;
}

// Returns whether the model has used all its tokens. Then it may still have been thinking, and some
// vendors don't send the thoughts.
bool ran_out(const json::value& answer, bool anthropic) {
    return anthropic ? core::as_text(core::find(&answer, "stop_reason")) == "max_tokens"
                     : protocol::finish_reason(protocol::first_choice(answer)) == "length";
}

}  // namespace

net::Task<ProbeReport> probe_llm_connectivity(ProviderConfig provider,
                                              const settings::FreeRoutes& free_routes,
                                              const core::Clock& clock) {
    free_routes.apply_route(provider);
    if (settings::is_experimental_free(provider) && settings::leads_nowhere(provider.base_url))
        co_return failure(0, settings::kNoFreeAddress);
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
    const bool anthropic = protocol == ProviderProtocol::Anthropic;
    const std::string text = reply_in(*answer, anthropic);
    const std::string_view reply = core::trim(text);
    if (reply.empty() && !ran_out(*answer, anthropic)) {
        const auto error = protocol::upstream_error(*answer);
        return failure(latency_ms, error ? "上游返回 2xx，但内容是错误：" + *error
                                         : "上游返回 2xx，但没有可读的回复内容");
    }

    ProbeReport report;
    report.ok = true;
    if (!reply.empty()) report.reply = reply;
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
