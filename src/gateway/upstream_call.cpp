#include "gateway/upstream_call.hpp"

#include <fmt/format.h>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/bodies.hpp"
#include "net/client.hpp"

namespace ravo::gateway {

namespace log = core::log;

namespace {

// Reads on until the answer says something and puts everything back. Empty when it says nothing.
net::Task<core::Result<std::string>> first_character(net::BodyPtr& answer) {
    std::vector<std::string> read;
    std::string first;
    while (first.empty()) {
        auto piece = co_await answer->next();
        if (!piece) co_return piece.error();
        if (piece->empty()) break;
        first = core::trim(*piece).substr(0, 1);
        read.push_back(std::move(*piece));
    }
    answer = replay(std::move(read), std::move(answer));
    co_return first;
}

// Some upstreams send events under any type or none. But JSON may come under any type too, and
// logins and wrong addresses answer with a web page, which would pass for a stream in which the
// model says nothing.
net::Task<core::Result<bool>> sends_events(const ProxyRequest& request, net::Response& answer) {
    const std::string type = core::ascii_lower(answer.headers.get("content-type"));
    const bool is_called_events = core::contains(type, "event-stream");
    if (!request.wants_stream) co_return is_called_events;
    const auto first = co_await first_character(answer.body);
    if (!first) co_return first.error();
    co_return is_called_events || (!first->empty() && !core::contains("{[<", *first));
}

}  // namespace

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
    const auto no_answer = [&](const core::Error& error) {
        answer.error = core::mask_secret_in(error.message, provider.api_key);
        log::warning(call.texts.no_answer, {{"request_id", request.request_id},
                                            {"provider", provider.name},
                                            {"error", answer.error}});
        return std::move(answer);
    };
    if (!response) co_return no_answer(response.error());
    if (response->status >= 200 && response->status < 300) {
        // Everything else passes by, and may be a file of any size.
        if (request.protocol != protocol::ClientProtocol::Chat ||
            request.path.ends_with("chat/completions"))
            response->body = limit_answer(std::move(response->body));
        const auto events = co_await sends_events(request, *response);
        if (!events) co_return no_answer(events.error());
        answer.is_events = *events;
    }
    answer.status = response->status;
    answer.retry_after = readable_header(response->headers, "retry-after").value_or("");
    if (answer.ok()) {
        answer.report = std::make_shared<AnswerReport>();
        answer.mode = call.texts.mode;
        answer.response = std::move(*response);
        answer.response.body =
            tap_answer(std::move(answer.response.body), answer.response.headers.get("content-type"),
                       request.request_id, answer.report);
        co_return answer;
    }
    const std::string error = co_await net::read_beginning(*response->body, kLongestError);
    answer.error = core::mask_secret_in(core::to_utf8(error), provider.api_key);
    log::warning(call.texts.refused, {{"request_id", request.request_id},
                                      {"provider", provider.name},
                                      {"model", provider.model_name},
                                      {"status", answer.status},
                                      {"body", answer.error}});
    answer.response = std::move(*response);
    answer.response.body = net::text_body(answer.error);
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
