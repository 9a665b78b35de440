#include "gateway/keep_alive.hpp"

namespace ravo::gateway {
namespace {

using namespace std::chrono_literals;

constexpr auto kKeepAliveEvery = 15s;

class HeldBody : public net::Body {
public:
    HeldBody(net::Task<net::BodyPtr> work, AnswerForm form, net::Sleep sleep)
        : work_(std::move(work)),
          keep_alive_(form == AnswerForm::Stream ? ": ping\n\n" : "\n"),
          sleep_(std::move(sleep)) {}

    net::Task<core::Result<std::string>> next() override {
        if (!answer_) {
            if (!job_) job_.emplace(std::move(work_));
            const bool ready = co_await job_->wait_beside(sleep_(kKeepAliveEvery));
            if (!ready) co_return std::string(keep_alive_);
            answer_ = job_->take();
            job_.reset();
        }
        auto piece = co_await answer_->next();
        co_return piece;
    }

private:
    net::Task<net::BodyPtr> work_;
    const std::string_view keep_alive_;
    const net::Sleep sleep_;
    std::optional<net::Job<net::BodyPtr>> job_;
    net::BodyPtr answer_;
};

}  // namespace

net::Response answer(AnswerForm form, net::BodyPtr body) {
    return {200,
            {{"content-type", std::string(content_type(form))}, {"cache-control", "no-cache"}},
            std::move(body)};
}

net::Response hold_until_ready(net::Task<net::BodyPtr> work, AnswerForm form, net::Sleep sleep) {
    return answer(form, std::make_unique<HeldBody>(std::move(work), form, std::move(sleep)));
}

}  // namespace ravo::gateway
