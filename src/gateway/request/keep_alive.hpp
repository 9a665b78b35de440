// Answering at once, however long the work takes.
//
// The client gets its head and, while the work runs, a few bytes every 15 seconds that mean
// nothing in its format; then the bytes of the real answer. Everything that has to be said from
// then on is said in the body.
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

// What the work has to say before its answer is ready. It goes out at once.
class EarlyWords {
public:
    // Called with each of the bytes that mean nothing.
    std::function<void()> lasts_long;

    void say(std::string words);
    std::string take();
    // Until there are words, or the pause is over.
    net::Task<> wait(net::Task<> pause);

private:
    std::string words_;
    std::optional<net::Timer> soon_;
    net::Gate over_;
};

// The work starts when the body is read and ends with it, at the latest.
net::Response hold_until_ready(net::Task<net::BodyPtr> work, AnswerForm form,
                               std::shared_ptr<EarlyWords> early_words,
                               net::Sleep sleep = net::sleep);

}  // namespace ravo::gateway
