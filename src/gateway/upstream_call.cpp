#include "gateway/upstream_call.hpp"

#include <fmt/format.h>

#include "core/log.hpp"
#include "core/text.hpp"
#include "net/client.hpp"

namespace ravo::gateway {

namespace log = core::log;

std::string UpstreamAnswer::failure() const {
    return status == 0 ? error : fmt::format("HTTP {} {}", status, error);
}

net::Task<core::Result<UpstreamAnswer>> ask_upstream(const ProxyRequest& request,
                                                     const Attempt& attempt, UpstreamCall call) {
    constexpr std::size_t kLongestError = 64 * 1024;  // more is not worth reading
    const settings::ProviderConfig& provider = attempt.provider;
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
    count_asked(request, attempt);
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
        answer.usage = std::make_shared<AnswerUsage>();
        answer.response = std::move(*response);
        answer.response.body =
            tap_usage(std::move(answer.response.body), answer.response.headers.get("content-type"),
                      request.request_id, answer.usage);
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

Failed failure_of(const ProxyRequest& request, const Attempt& attempt,
                  const UpstreamAnswer& answer) {
    Failed failed{policy::kNoAnswer};
    if (answer.status != 0)
        failed.failure = policy::classify_http({answer.status, answer.error, answer.retry_after,
                                                attempt.has_key(), attempt.free_route},
                                               request.state.clock);
    failed.key_error = answer.failure();
    failed.member_error = policy::describe(failed.failure);
    return failed;
}

Failed broken_answer(const ProxyRequest& request, const Attempt& attempt, const core::Error& error,
                     const policy::FailureClass& meaning) {
    log::warning("读取上游回复失败", {{"request_id", request.request_id},
                                      {"provider", attempt.provider.name},
                                      {"error", error.message}});
    return {meaning, "", policy::describe(meaning)};
}

}  // namespace ravo::gateway
