// Limits and counts for both kinds of keys: those that clients present, and those that upstreams
// want.
#pragma once

#include <cstdint>
#include <optional>

#include "core/record.hpp"
#include "core/saturate.hpp"

namespace ravo::policy {

// The limits are stored and shown. A key that has reached its limit still works.
struct KeyQuota {
    std::optional<std::uint64_t> request_limit;
    std::optional<std::uint64_t> token_limit;

    static constexpr std::string_view record_name = "KeyQuota";
    static constexpr auto fields = core::Fields{
        core::defaulted("requestLimit", &KeyQuota::request_limit),
        core::defaulted("tokenLimit", &KeyQuota::token_limit),
    };
};

// Works on every record with `request_count` and `total_tokens`.
template <class Usage>
void add_counts(Usage& to, std::uint64_t requests, std::uint64_t tokens) {
    core::add_saturating(to.request_count, requests);
    core::add_saturating(to.total_tokens, tokens);
}

}  // namespace ravo::policy
