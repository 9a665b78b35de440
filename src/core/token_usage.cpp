#include "core/token_usage.hpp"

namespace ravo::core {

std::optional<TokenUsage> extract_usage_from_json(const json::value& answer) {
    const json::value* usage = find(&answer, "usage");
    // Responses has the counts inside "response". The first event of a Messages stream has them
    // inside "message".
    for (const char* holder : {"response", "message"})
        if (!as_object(usage)) usage = find(&answer, holder, "usage");

    const auto count = [&](std::string_view chat_name, std::string_view other_name) {
        const json::value* value = find(usage, chat_name);
        return as_count(value ? value : find(usage, other_name)).value_or(0);
    };
    const TokenUsage found{count("prompt_tokens", "input_tokens"),
                           count("completion_tokens", "output_tokens"),
                           is_true(find(usage, "ravo_estimated"))};
    if (found.input == 0 && found.output == 0) return std::nullopt;
    return found;
}

}  // namespace ravo::core
