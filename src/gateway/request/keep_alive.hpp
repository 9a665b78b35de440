// Answering in time, however long the work takes.
//
// The head waits until an upstream has taken the request, because until then a refusal can have its
// own status. It waits no longer than 15 seconds; from then on the client gets a few bytes every 15
// seconds that mean nothing in its format, and refusals have to be said in the body.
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

// A head for an event stream or a JSON document, with `body` behind it.
net::Response answer(AnswerForm form, net::BodyPtr body);

// What the client of a request gets in the end.
struct Reply {
    explicit Reply(net::BodyPtr body) : body(std::move(body)) {}
    Reply(net::Response refusal, net::BodyPtr late_refusal)
        : body(std::move(late_refusal)), refusal(std::move(refusal)) {}

    net::BodyPtr body;                       // below a head of success
    std::optional<net::Response> refusal{};  // in place of both, while no head has gone out
};

// What the work has to say before its answer is ready. It goes out at once, with the head.
class EarlyWords {
public:
    // Called with each of the bytes that mean nothing.
    std::function<void()> lasts_long;

    // An empty text sends the head alone.
    void say(std::string words);
    std::optional<std::string> take();
    // Until there are words, or the pause is over.
    net::Task<> wait(net::Task<> pause);

private:
    std::optional<std::string> words_;
    std::optional<net::Timer> soon_;
    net::Gate over_;
};

// The work ends with this task, then with the body, at the latest.
net::Task<net::Response> answer_in_time(net::Task<Reply> work, AnswerForm form,
                                        std::shared_ptr<EarlyWords> early_words,
                                        net::Sleep sleep = net::sleep);

}  // namespace ravo::gateway
