// How often and how long a request tries its upstreams.
//
// A request tries all its upstreams, then waits and tries them again. Each round is a pass. The
// kind of the failures decides whether there is another pass, and which notice the client reads in
// the end. These rules are the same for all three protocols.
#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "gateway/policy/failure.hpp"
#include "gateway/policy/retry_budget.hpp"
#include "gateway/protocol/error_body.hpp"
#include "net/loop.hpp"
#include "settings/provider.hpp"

namespace ravo::gateway {

// What the attempts of one request have met.
class PassRecord {
public:
    PassRecord(const policy::RetryBudget& budget, const core::Clock& clock)
        : budget_(budget), clock_(clock) {}

    void begin_pass();
    void note_free_route() { free_seen_ = true; }
    void note(const policy::FailureClass& failure, protocol::Refusal refusal = {});

    // True when no other upstream will do better.
    bool is_over() const { return is_over_; }
    // What to tell the client when no upstream has answered: the notice, and for agents that want
    // an error, what an upstream said.
    policy::Notice notice() const;
    const protocol::Refusal& refusal() const { return refusal_; }

    // At the end of a pass: waits as long as the failures and the budget say. True when another
    // pass may begin.
    net::Task<bool> wait_for_next(int pass, const net::Sleep& sleep,
                                  std::string_view request_id) const;

private:
    void note_retryable(const policy::Retryable& failure);

    const policy::RetryBudget& budget_;
    const core::Clock& clock_;

    // Of this pass.
    bool retry_wanted_ = false;
    std::chrono::nanoseconds wait_{0};
    // Of the whole request.
    bool is_over_ = false;
    bool free_seen_ = false;
    bool quota_seen_ = false;
    bool unavailable_seen_ = false;
    bool switch_seen_ = false;
    std::optional<policy::NoticeKind> reason_;  // the first reason that no wait will change
    std::optional<core::UtcTime> until_;        // the earliest time that an upstream has named
    protocol::Refusal refusal_;
};

// A model that was offered tools answered with plain text. Its place among the upstreams and how
// often it has done so in this attempt decide what happens to the text.
enum class ToolMiss { AskAgain, TryNext, HandBack };
struct ToolMissCase {
    const settings::ProviderConfig& provider;
    std::optional<std::uint32_t> rule_extra;  // extra tries that a request rule asks for
    std::size_t index = 0;                    // of the attempt among `attempts`
    std::size_t attempts = 1;
    std::uint32_t misses = 1;
};
ToolMiss decide_tool_miss(const ToolMissCase& miss);

}  // namespace ravo::gateway
