#include "gateway/request/keep_alive.hpp"

#include <gtest/gtest.h>

#include <map>

#include "net/job.hpp"

namespace ravo::gateway {
namespace {

using namespace std::chrono_literals;

// Who sleeps is woken by the test, the first one due first.
class Sleepers {
public:
    const net::Sleep sleep = [this](std::chrono::nanoseconds time) -> net::Task<> {
        net::Gate over;
        const auto place = sleeping_.emplace(now_ + time, &over);
        const std::shared_ptr<void> leave(nullptr, [&](void*) { sleeping_.erase(place); });
        co_await over;
    };
    void wake_next() {
        now_ = sleeping_.begin()->first;
        sleeping_.begin()->second->open();
    }
    std::size_t count() const { return sleeping_.size(); }

private:
    std::chrono::nanoseconds now_{0};
    std::multimap<std::chrono::nanoseconds, net::Gate*> sleeping_;
};

TEST(KeepAlive, FillsTheTimeUntilTheAnswer) {
    const struct {
        AnswerForm form;
        std::chrono::seconds work;
        const char *body, *type;
    } cases[] = {
        {AnswerForm::Stream, 14s, "answer", "text/event-stream; charset=utf-8"},
        {AnswerForm::Stream, 40s, ": ping\n\n: ping\n\nanswer", "text/event-stream; charset=utf-8"},
        {AnswerForm::Json, 20s, "\nanswer", "application/json"},
    };
    for (const auto& c : cases) {
        Sleepers sleepers;
        int begun = 0;
        const auto work = [&]() -> net::Task<net::BodyPtr> {
            ++begun;
            auto pause = sleepers.sleep(c.work);
            co_await pause;
            co_return net::text_body("answer");
        };
        const auto early_words = std::make_shared<EarlyWords>();
        std::size_t pauses = 0;
        early_words->lasts_long = [&] { ++pauses; };
        const auto response = hold_until_ready(work(), c.form, early_words, sleepers.sleep);
        EXPECT_EQ(response.status, 200);
        EXPECT_EQ(response.headers.get("content-type"), c.type);
        EXPECT_EQ(begun, 0);
        net::Job<core::Result<std::string>> reading(net::read_all(*response.body));
        while (!reading.done()) sleepers.wake_next();
        EXPECT_EQ(reading.take().value(), c.body);
        EXPECT_EQ(begun, 1);
        EXPECT_EQ(pauses, std::size_t(c.work / 15s));
        EXPECT_EQ(sleepers.count(), 0u);
    }
}

TEST(KeepAlive, EndsItsWorkWithTheBody) {
    Sleepers sleepers;
    const auto work = [&]() -> net::Task<net::BodyPtr> {
        auto pause = sleepers.sleep(40s);
        co_await pause;
        co_return net::text_body({});
    };
    auto response = hold_until_ready(work(), AnswerForm::Stream, std::make_shared<EarlyWords>(),
                                     sleepers.sleep);
    {
        net::Job<core::Result<std::string>> reading(response.body->next());
        EXPECT_EQ(sleepers.count(), 2u);
    }
    response.body.reset();
    EXPECT_EQ(sleepers.count(), 0u);
}

}  // namespace
}  // namespace ravo::gateway
