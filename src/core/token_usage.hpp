// The token counts in an answer. The three protocols use different names for them.
#pragma once

#include <cstdint>
#include <optional>

#include "core/json.hpp"

namespace ravo::core {

struct TokenUsage {
    std::uint64_t input = 0;  // all of it, also what the upstream had in its cache
    std::uint64_t output = 0;
    bool estimated = false;    // by the gateway, because the upstream sent no counts
    std::uint64_t cached = 0;  // the part of the input that came from the cache

    bool operator==(const TokenUsage&) const = default;

    // Takes over what a later event reports. Some upstreams report the two counts apart, or correct
    // them at the end.
    void correct(const TokenUsage& later);
};

// Reads a whole answer or one event of a stream. Returns nothing when both counts are 0.
std::optional<TokenUsage> extract_usage_from_json(const json::value& answer);

}  // namespace ravo::core
