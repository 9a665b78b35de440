#include "gateway/request/pass.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "settings/free_routes.hpp"

namespace ravo::gateway {

using namespace std::chrono;
using policy::NoticeKind;

void PassRecord::begin_pass() {
    retry_wanted_ = false;
    wait_ = nanoseconds(0);
}

void PassRecord::note(const policy::Retryable& failure) {
    retry_wanted_ = true;
    wait_ = std::max(wait_, failure.retry_after);
    (failure.reason == policy::RetryReason::Quota ? quota_seen_ : unavailable_seen_) = true;
}

void PassRecord::note(const policy::Switch& failure) {
    switch_seen_ = true;
    if (failure.reason) switch_reason_ = failure.reason;
}

void PassRecord::note_all_open(nanoseconds left) {
    note(policy::Retryable{std::clamp<nanoseconds>(left, 200ms, 30s),
                           policy::RetryReason::Unavailable});
}

NoticeKind PassRecord::notice_kind() const {
    if (switch_reason_ && !quota_seen_ && !unavailable_seen_) return *switch_reason_;
    if (!free_seen_) return quota_seen_ ? NoticeKind::Quota : NoticeKind::UpstreamDown;
    const bool exhausted = quota_seen_ || (switch_seen_ && !unavailable_seen_);
    return exhausted ? NoticeKind::FreeExhausted : NoticeKind::UpstreamDown;
}

net::Task<bool> PassRecord::wait_for_next(int pass, policy::RetryBudget& budget,
                                          const net::Sleep& sleep,
                                          std::string_view request_id) const {
    if (!retry_wanted_) co_return false;
    const nanoseconds backoff = 2s * std::max(pass, 1);
    const auto granted = budget.admit(std::max(wait_, backoff));
    if (!granted) co_return false;
    core::log::info("上游失败，同一次请求内等待后重试",
                    {{"request_id", request_id},
                     {"wait_ms", duration_cast<milliseconds>(*granted).count()},
                     {"pass", pass}});
    co_await sleep(*granted);
    co_return true;
}

ToolMiss decide_tool_miss(const ToolMissCase& miss) {
    // Of the free routes only the first three are asked, each less often than the one before.
    constexpr std::size_t kFreeTries = 3;
    if (settings::is_experimental_free(miss.provider)) {
        const std::size_t limit = miss.index < kFreeTries ? kFreeTries - miss.index : 0;
        if (miss.misses < limit) return ToolMiss::AskAgain;
        const std::size_t next = miss.index + 1;
        return next < std::min(miss.attempts, kFreeTries) ? ToolMiss::TryNext : ToolMiss::HandBack;
    }
    std::uint32_t limit = 1;
    if (miss.provider.tool_text_retry_enabled) {
        const std::uint32_t extra = miss.rule_extra.value_or(miss.provider.tool_text_retry_extra);
        limit = std::clamp(extra, 1u, 5u) + 1;
    }
    return miss.misses < limit ? ToolMiss::AskAgain : ToolMiss::HandBack;
}

}  // namespace ravo::gateway
