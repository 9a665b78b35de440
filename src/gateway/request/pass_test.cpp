#include "gateway/request/pass.hpp"

#include <gtest/gtest.h>

#include "net/job.hpp"

namespace ravo::gateway {
namespace {

using namespace std::chrono_literals;
using policy::NoticeKind;
using policy::Retryable;
using policy::RetryReason;

TEST(Pass, TheNoticeNamesWhatWasMet) {
    enum { Free = 1, Quota = 2, Unavailable = 4, Switch = 8 };
    const struct {
        int met;
        NoticeKind kind;
    } cases[] = {
        {0, NoticeKind::UpstreamDown},
        {Quota | Unavailable, NoticeKind::Quota},
        {Switch, NoticeKind::UpstreamDown},
        {Free, NoticeKind::UpstreamDown},
        {Free | Quota | Unavailable, NoticeKind::FreeExhausted},
        {Free | Switch, NoticeKind::FreeExhausted},
        {Free | Switch | Unavailable, NoticeKind::UpstreamDown},
    };
    for (const auto& c : cases) {
        PassRecord record;
        if (c.met & Free) record.note_free_route();
        if (c.met & Quota) record.note(Retryable{1s, RetryReason::Quota});
        if (c.met & Unavailable) record.note(Retryable{1s, RetryReason::Unavailable});
        if (c.met & Switch) record.note(policy::Switch{});
        record.begin_pass();
        EXPECT_EQ(record.notice_kind(), c.kind) << c.met;
    }
}

TEST(Pass, WaitsLongerFromPassToPass) {
    const struct {
        int pass;
        std::chrono::nanoseconds hint;
        std::chrono::nanoseconds waits;
    } cases[] = {{0, 0s, 2s}, {1, 0s, 2s}, {4, 0s, 8s}, {0, 5s, 5s}, {4, 5s, 8s}, {0, 99s, 60s}};
    for (const auto& c : cases) {
        PassRecord record;
        record.note(Retryable{c.hint, RetryReason::Quota});
        record.note(Retryable{0s, RetryReason::Unavailable});
        policy::RetryBudget budget({});
        std::chrono::nanoseconds waited{0};
        net::Job<bool> waiting(record.wait_for_next(
            c.pass, budget,
            [&](auto time) -> net::Task<> {
                waited = time;
                co_return;
            },
            "-"));
        EXPECT_TRUE(waiting.take());
        EXPECT_EQ(waited, c.waits) << c.pass;
    }
}

TEST(Pass, AModelThatCallsNoToolIsAskedAgain) {
    settings::ProviderConfig plain, patient, free;
    patient.tool_text_retry_enabled = true;
    patient.tool_text_retry_extra = 2;
    free.provider = "ravo-free";
    const struct {
        const char* name;
        ToolMissCase miss;
        int asked;  // in all
        ToolMiss end;
    } cases[] = {
        {"once", {plain, 5, 0, 3}, 1, ToolMiss::HandBack},
        {"as the provider says", {patient, {}, 0, 3}, 3, ToolMiss::HandBack},
        {"as a rule says", {patient, 4, 0, 3}, 5, ToolMiss::HandBack},
        {"at least twice", {patient, 0, 0, 3}, 2, ToolMiss::HandBack},
        {"at most six times", {patient, 9, 0, 3}, 6, ToolMiss::HandBack},
        {"the first free route", {free, {}, 0, 11}, 3, ToolMiss::TryNext},
        {"the second", {free, {}, 1, 11}, 2, ToolMiss::TryNext},
        {"the third", {free, {}, 2, 11}, 1, ToolMiss::HandBack},
        {"a late one", {free, {}, 7, 11}, 1, ToolMiss::HandBack},
        {"the only one", {free, {}, 0, 1}, 3, ToolMiss::HandBack},
    };
    for (const auto& c : cases) {
        ToolMissCase miss = c.miss;
        while (decide_tool_miss(miss) == ToolMiss::AskAgain) ++miss.misses;
        EXPECT_EQ(miss.misses, c.asked) << c.name;
        EXPECT_EQ(decide_tool_miss(miss), c.end) << c.name;
    }
}

}  // namespace
}  // namespace ravo::gateway
