#include "gateway/request/keep_alive.hpp"

namespace ravo::gateway {
namespace {

using namespace std::chrono_literals;

constexpr auto kKeepAliveEvery = 15s;

class HeldBody : public net::Body {
public:
    HeldBody(net::Task<net::BodyPtr> work, AnswerForm form, std::shared_ptr<EarlyWords> early_words,
             net::Sleep sleep)
        : early_words_(std::move(early_words)),
          work_(std::move(work)),
          keep_alive_(form == AnswerForm::Stream ? ": ping\n\n" : "\n"),
          sleep_(std::move(sleep)) {}

    net::Task<core::Result<std::string>> next() override {
        if (!answer_) {
            if (!job_) job_.emplace(std::move(work_));
            auto pause = early_words_->wait(sleep_(kKeepAliveEvery));
            const bool ready = co_await job_->wait_beside(std::move(pause));
            if (auto words = early_words_->take(); !words.empty()) co_return words;
            if (!ready) {
                if (early_words_->lasts_long) early_words_->lasts_long();
                co_return std::string(keep_alive_);
            }
            answer_ = job_->take();
            job_.reset();
        }
        auto piece = co_await answer_->next();
        co_return piece;
    }

private:
    const std::shared_ptr<EarlyWords> early_words_;
    net::Task<net::BodyPtr> work_;
    const std::string_view keep_alive_;
    const net::Sleep sleep_;
    std::optional<net::Job<net::BodyPtr>> job_;
    net::BodyPtr answer_;
};

}  // namespace

void EarlyWords::say(std::string words) {
    words_ += words;
    // Whoever waits may drop the work, which is still running here.
    soon_.emplace(std::chrono::nanoseconds(0), [this] { over_.open(); });
}

std::string EarlyWords::take() {
    soon_.reset();
    return std::exchange(words_, {});
}

net::Task<> EarlyWords::wait(net::Task<> pause) {
    net::Job<> silence(std::move(pause));
    silence.when_done([this] { over_.open(); });
    co_await over_;
}

net::Response answer(AnswerForm form, net::BodyPtr body) {
    return {200,
            {{"content-type", std::string(content_type(form))}, {"cache-control", "no-cache"}},
            std::move(body)};
}

net::Response hold_until_ready(net::Task<net::BodyPtr> work, AnswerForm form,
                               std::shared_ptr<EarlyWords> early_words, net::Sleep sleep) {
    return answer(form, std::make_unique<HeldBody>(std::move(work), form, std::move(early_words),
                                                   std::move(sleep)));
}

}  // namespace ravo::gateway
