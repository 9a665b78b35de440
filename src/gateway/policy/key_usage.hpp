// What the keys that clients present and the keys that upstreams want have in common: limits, and
// counts of requests and tokens.
#pragma once

#include <cstdint>
#include <optional>

#include "core/record.hpp"
#include "core/saturate.hpp"

namespace ravo::policy {

// Stored and shown; nothing is refused when a limit is reached.
struct KeyQuota {
    std::optional<std::uint64_t> request_limit;
    std::optional<std::uint64_t> token_limit;

    static constexpr std::string_view record_name = "KeyQuota";
    static constexpr auto fields = core::Fields{
        core::defaulted("requestLimit", &KeyQuota::request_limit),
        core::defaulted("tokenLimit", &KeyQuota::token_limit),
    };
};

// The following work on every record with `request_count` and `total_tokens`.

template <class Usage>
void add_counts(Usage& to, std::uint64_t requests, std::uint64_t tokens) {
    core::add_saturating(to.request_count, requests);
    core::add_saturating(to.total_tokens, tokens);
}

// What was counted from `before` to `now`.
template <class Usage>
void add_difference(Usage& to, const Usage& now, const Usage& before) {
    add_counts(to, now.request_count - before.request_count,
               now.total_tokens - before.total_tokens);
}

// Counts only grow, except when they are reset.
template <class Usage>
bool was_reset(const Usage& usage, const Usage& before) {
    return usage.request_count < before.request_count || usage.total_tokens < before.total_tokens;
}

}  // namespace ravo::policy
