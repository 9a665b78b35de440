#include "core/token_usage.hpp"

#include <algorithm>

namespace ravo::core {
namespace {

std::uint64_t count_in(const json::value* usage, std::string_view name) {
    return as_count(find(usage, name)).value_or(0);
}

// Vendors tell it in different places. Relays fill several, some with 0.
std::uint64_t cached_in(const json::value* usage) {
    return std::max({count_in(find(usage, "prompt_tokens_details"), "cached_tokens"),
                     count_in(find(usage, "input_tokens_details"), "cached_tokens"),
                     count_in(usage, "cached_tokens"), count_in(usage, "prompt_cache_hit_tokens"),
                     count_in(usage, "cache_read_input_tokens")});
}

}  // namespace

void TokenUsage::correct(const TokenUsage& later) {
    if (later.input > 0) {
        input = later.input;
        cached = later.cached;
    }
    if (later.output > 0) output = later.output;
    estimated = later.estimated;
}

std::optional<TokenUsage> extract_usage_from_json(const json::value& answer) {
    const json::value* usage = find(&answer, "usage");
    // Responses has the counts inside "response". The first event of a Messages stream has them
    // inside "message".
    for (const char* holder : {"response", "message"})
        if (!as_object(usage)) usage = find(&answer, holder, "usage");

    const bool is_chat = find(usage, "prompt_tokens");
    TokenUsage found;
    found.input = count_in(usage, is_chat ? "prompt_tokens" : "input_tokens");
    found.output =
        count_in(usage, find(usage, "completion_tokens") ? "completion_tokens" : "output_tokens");
    found.estimated = is_true(find(usage, "ravo_estimated"));
    // Messages count apart what is read from the cache and what is written to it.
    if (!is_chat && !find(usage, "input_tokens_details"))
        found.input += count_in(usage, "cache_read_input_tokens") +
                       count_in(usage, "cache_creation_input_tokens");
    found.cached = std::min(cached_in(usage), found.input);
    if (found.input == 0 && found.output == 0) return std::nullopt;
    return found;
}

}  // namespace ravo::core
