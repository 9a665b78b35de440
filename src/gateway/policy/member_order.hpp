// Decides in which order the members of a strategy box are tried, and remembers how they did.
//
// Every client request gets a new order, from the box's next rotation number. Rotations, latencies
// and rests are forgotten when the gateway ends. StrategyRuntime has no lock, so its owner needs
// one.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "gateway/policy/strategy_boxes.hpp"

namespace ravo::policy {

struct MemberHealth {
    std::optional<std::uint64_t> last_latency_ms;  // of the latest success
    std::optional<std::string> last_error;         // since the latest success
    std::optional<core::SteadyTime> cooldown_until;
    std::uint32_t consecutive_failures = 0;
    std::string reason;  // of the last error, in a few words
};

// Returns "box::provider::model". The member's health is kept under this name.
std::string member_key(std::string_view box_id, std::string_view provider_id,
                       std::string_view model_name);

class StrategyRuntime {
public:
    // Returns 1 for a box's first request. Call this once for each request.
    std::uint64_t next_rotation(const std::string& box_id) { return ++rotations_[box_id]; }

    // The member rests for `cooldown_ms`. Without `cooldown_ms`, an earlier rest goes on.
    void record_failure(const std::string& member_key, std::string_view error,
                        std::string_view reason, std::optional<std::uint64_t> cooldown_ms,
                        core::SteadyTime now);
    void record_success(const std::string& member_key, std::uint64_t latency_ms);

    // A member that was never tried has the values of a new MemberHealth.
    MemberHealth status(const std::string& member_key) const;

private:
    std::map<std::string, std::uint64_t> rotations_;
    std::map<std::string, MemberHealth> health_;
};

// Returns at most 8 members. The first one is tried first.
std::vector<StrategyMember> order_members(const StrategyBox& box, const StrategyRuntime& runtime,
                                          std::uint64_t rotation, core::SteadyTime now);

// The health of a box's member, as pages show it.
struct StrategyMemberStatus {
    std::string provider_id;
    std::string model_name;
    std::optional<std::uint64_t> last_latency_ms;
    std::uint32_t consecutive_failures = 0;
    std::optional<core::UtcTime> cooldown_until;
    std::optional<std::string> last_error;
    std::string reason;  // such as "额度用完"

    static constexpr std::string_view record_name = "StrategyMemberStatus";
    static constexpr auto fields = core::Fields{
        core::required("providerId", &StrategyMemberStatus::provider_id),
        core::required("modelName", &StrategyMemberStatus::model_name),
        core::required("lastLatencyMs", &StrategyMemberStatus::last_latency_ms),
        core::required("consecutiveFailures", &StrategyMemberStatus::consecutive_failures),
        core::required("cooldownUntil", &StrategyMemberStatus::cooldown_until),
        core::required("lastError", &StrategyMemberStatus::last_error),
        core::required("reason", &StrategyMemberStatus::reason),
    };
};
std::vector<StrategyMemberStatus> member_statuses(const StrategyBox& box,
                                                  const StrategyRuntime& runtime,
                                                  const core::Clock& clock);

}  // namespace ravo::policy
