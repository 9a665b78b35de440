#include "gateway/policy/member_order.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/saturate.hpp"

namespace ravo::policy {
namespace {

using std::chrono::milliseconds;
using Members = std::vector<StrategyMember>;

constexpr std::size_t kMaxMembers = 8;

Members by_priority(Members members) {
    std::stable_sort(members.begin(), members.end(),
                     [](const auto& a, const auto& b) { return a.priority < b.priority; });
    return members;
}

// Draws one member after the other. The chance of each member is in proportion to its weight. Only
// the rotation number decides, so the same number always gives the same order.
Members weighted_sample(Members candidates, std::uint64_t seed) {
    std::erase_if(candidates, [](const auto& member) { return member.weight == 0; });
    constexpr std::uint64_t kStep = 6364136223846793005u;
    Members drawn;
    while (!candidates.empty()) {
        seed = seed * kStep + 1442695040888963407u;
        std::uint64_t total = 0;
        for (const auto& member : candidates) total += member.weight;
        // Successive seeds are spread evenly over all numbers, so any hundred requests come close
        // to the weights. The remainders of the seeds are not spread like that. `total * kStep`
        // only keeps the orders of earlier versions.
        const unsigned __int128 place = seed - total * kStep;
        auto rest = static_cast<std::uint64_t>(place * total >> 64);
        auto chosen = candidates.begin();
        for (; rest >= chosen->weight; ++chosen) rest -= chosen->weight;
        drawn.push_back(std::move(*chosen));
        candidates.erase(chosen);
    }
    return drawn;
}

Members by_speed(const StrategyBox& box, const StrategyRuntime& runtime, core::SteadyTime now) {
    std::vector<std::pair<std::uint64_t, StrategyMember>> ranked;
    Members demoted;
    for (const auto& member : box.members) {
        const MemberHealth health =
            runtime.status(member_key(box.id, member.provider_id, member.model_name));
        const bool resting = health.cooldown_until && *health.cooldown_until > now;
        const bool slow = health.last_latency_ms && box.speed_threshold_ms &&
                          *health.last_latency_ms > *box.speed_threshold_ms;
        if (resting || slow)
            demoted.push_back(member);
        else
            ranked.emplace_back(health.last_latency_ms.value_or(UINT64_MAX), member);
    }
    std::stable_sort(ranked.begin(), ranked.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    Members order;
    for (auto& [latency, member] : ranked) order.push_back(std::move(member));
    for (auto& member : by_priority(std::move(demoted))) order.push_back(std::move(member));
    return order;
}

// Returns `now` plus `ms`, or the latest time that the clock can hold.
core::SteadyTime later(core::SteadyTime now, std::uint64_t ms) {
    const auto most = std::chrono::duration_cast<milliseconds>(core::SteadyTime::max() - now);
    if (ms >= static_cast<std::uint64_t>(most.count())) return core::SteadyTime::max();
    return now + milliseconds(ms);
}

}  // namespace

std::string member_key(std::string_view box_id, std::string_view provider_id,
                       std::string_view model_name) {
    return fmt::format("{}::{}::{}", box_id, provider_id, model_name);
}

void StrategyRuntime::record_failure(const std::string& member_key, std::string_view error,
                                     std::string_view reason,
                                     std::optional<std::uint64_t> cooldown_ms,
                                     core::SteadyTime now) {
    MemberHealth& health = health_[member_key];
    core::add_saturating(health.consecutive_failures, 1);
    health.last_error = error;
    health.reason = reason;
    if (cooldown_ms) health.cooldown_until = later(now, std::max<std::uint64_t>(*cooldown_ms, 1));
}

void StrategyRuntime::record_success(const std::string& member_key, std::uint64_t latency_ms) {
    MemberHealth healthy;
    healthy.last_latency_ms = latency_ms;
    health_[member_key] = healthy;
}

MemberHealth StrategyRuntime::status(const std::string& member_key) const {
    const auto known = health_.find(member_key);
    return known == health_.end() ? MemberHealth() : known->second;
}

Members order_members(const StrategyBox& box, const StrategyRuntime& runtime,
                      std::uint64_t rotation, core::SteadyTime now) {
    Members order = box.members;
    switch (box.mode) {
        case StrategyMode::Priority:
            order = by_priority(std::move(order));
            break;
        case StrategyMode::Weighted:
            order = weighted_sample(std::move(order), rotation);
            break;
        case StrategyMode::RoundRobin:
            if (!order.empty())
                std::rotate(order.begin(), order.begin() + rotation % order.size(), order.end());
            break;
        case StrategyMode::SpeedThreshold:
            order = by_speed(box, runtime, now);
            break;
    }
    if (order.size() > kMaxMembers) order.resize(kMaxMembers);
    return order;
}

std::vector<StrategyMemberStatus> member_statuses(const StrategyBox& box,
                                                  const StrategyRuntime& runtime,
                                                  const core::Clock& clock) {
    const auto now = clock.steady();
    const auto utc = clock.utc();
    std::vector<StrategyMemberStatus> statuses;
    for (const auto& member : box.members) {
        const MemberHealth health =
            runtime.status(member_key(box.id, member.provider_id, member.model_name));
        StrategyMemberStatus& status = statuses.emplace_back();
        status.provider_id = member.provider_id;
        status.model_name = member.model_name;
        status.last_latency_ms = health.last_latency_ms;
        status.consecutive_failures = health.consecutive_failures;
        status.last_error = health.last_error;
        status.reason = health.reason;
        if (!health.cooldown_until || *health.cooldown_until < now) continue;
        // A rest may end after the latest date that can be written. It is then shown without an
        // end.
        const auto left = *health.cooldown_until - now;
        if (left <= core::UtcTime::max() - utc) status.cooldown_until = utc + left;
    }
    return statuses;
}

}  // namespace ravo::policy
