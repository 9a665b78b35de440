// Clients get the head of their answer in time, even when the work takes long.
//
// The head is sent when an upstream has taken the request. Before that, a refusal can still have
// its own status. After 15 seconds the head is sent in any case. From then on the client gets a few
// bytes every 15 seconds, which mean nothing in its format, and a refusal must be written into the
// body.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/http.hpp"
#include "net/loop.hpp"

namespace ravo::gateway {

enum class AnswerForm { Stream, Json };

constexpr std::string_view content_type(AnswerForm form) {
    return form == AnswerForm::Stream ? "text/event-stream; charset=utf-8" : "application/json";
}

// The result of the work on a client's request.
struct Reply {
    explicit Reply(net::BodyPtr body) : body(std::move(body)) {}
    Reply(net::Response refusal, net::BodyPtr late_refusal)
        : body(std::move(late_refusal)), refusal(std::move(refusal)) {}

    net::BodyPtr body;                       // sent after a successful head
    std::optional<net::Response> refusal{};  // sent instead, if no head was sent before
};

// Text that the client gets before its answer is ready. It is sent at once, together with the head.
class EarlyWords {
public:
    // Called whenever the client gets bytes that only keep the connection alive.
    std::function<void()> lasts_long;

    // With an empty text, only the head is sent.
    void say(std::string words);
    std::optional<std::string> take();
    // Waits until there is a text, or until the pause is over.
    net::Task<> wait(net::Task<> pause);

private:
    std::optional<std::string> words_;
    std::optional<net::Timer> soon_;
    net::Gate over_;
};

// The work ends early when this task is destroyed, or later the body of its response.
net::Task<net::Response> answer_in_time(net::Task<Reply> work, AnswerForm form,
                                        std::shared_ptr<EarlyWords> early_words,
                                        net::Sleep sleep = net::sleep);

}  // namespace ravo::gateway
