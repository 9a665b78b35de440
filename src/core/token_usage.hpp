// The token counts that an answer reports, in any of the three protocols.
#pragma once

#include <cstdint>
#include <optional>

#include "core/json.hpp"

namespace ravo::core {

struct TokenUsage {
    std::uint64_t input = 0;
    std::uint64_t output = 0;
    bool estimated = false;  // made up by the gateway because the upstream reported nothing

    bool operator==(const TokenUsage&) const = default;
};

// From a whole answer or one event of a stream. Counts that are both 0 report nothing.
std::optional<TokenUsage> extract_usage_from_json(const json::value& answer);

}  // namespace ravo::core
