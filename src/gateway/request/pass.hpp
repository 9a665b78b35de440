// How often and how long a request tries its upstreams.
//
// A request tries all its upstreams, then waits and tries them again. Each round is a pass. It
// leaves out upstreams that can't serve the request, and those that need more time. The kind of the
// failures decides whether there is another pass, and which notice the client reads in the end.
// These rules are the same for all three protocols.
#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "gateway/policy/failure.hpp"
#include "gateway/policy/retry_budget.hpp"
#include "net/loop.hpp"

namespace ravo::gateway {

// What has happened in the attempts of one request.
class PassRecord {
public:
    PassRecord(const policy::RetryBudget& budget, const core::Clock& clock)
        : budget_(budget), clock_(clock) {}

    void begin_pass();
    void note_free_route() { free_seen_ = true; }
    void note_switch() { has_switched_ = true; }
    // Returns when the upstream may be asked again for this request, or kNever. `is_first` tells
    // that the user has put this upstream before all others.
    core::SteadyTime note(const policy::FailureClass& verdict, policy::Failure failure = {},
                          bool is_first = true);
    static constexpr core::SteadyTime kNever = core::SteadyTime::max();
    // Returns true when this pass leaves out an upstream that may only be asked again at `time`.
    bool leaves_out(core::SteadyTime time);

    // Returns true when the conversation was too long for an upstream.
    bool was_too_long() const { return too_long_.has_value(); }
    // Returns true when no other upstream can serve the request.
    bool is_over() const { return is_over_; }
    // Returns the notice that the client gets when no upstream has answered.
    policy::Notice notice() const;
    // Returns the failure that the notice is about. Some agents get this instead of the notice.
    const policy::Failure& failure() const { return is_too_long() ? *too_long_ : failure_; }

    // Call this at the end of a pass. Waits as long as the failures and the budget say. Returns
    // whether another pass may begin.
    net::Task<bool> wait_for_next(int pass, const net::Sleep& sleep, std::string_view request_id);

private:
    core::SteadyTime note_retryable(const policy::Retryable& failure);
    // Whether the agent must shorten its conversation.
    bool is_too_long() const;

    const policy::RetryBudget& budget_;
    const core::Clock& clock_;
    const core::SteadyTime started_ = clock_.steady();

    // For this pass only.
    bool agent_may_wait_ = false;  // an upstream answers soon, but too late for this request
    core::SteadyTime first_ready_ = kNever;  // when an upstream may be asked again
    // For the whole request.
    core::SteadyTime last_named_{};  // the latest such time that an upstream has named
    bool is_over_ = false;
    bool is_doubted_ = false;  // an upstream says that the request is at fault
    bool has_retried_ = false;
    bool has_switched_ = false;
    bool free_seen_ = false;
    bool quota_seen_ = false;
    bool unavailable_seen_ = false;
    bool switch_seen_ = false;
    std::optional<policy::NoticeKind> reason_;  // the first reason that waiting can't change
    std::optional<core::UtcTime> until_;        // the earliest time that an upstream has named
    policy::Failure failure_;
    std::optional<policy::Failure> too_long_;  // what an upstream said about the length
};

}  // namespace ravo::gateway
