#include "gateway/protocol/summary_request.hpp"

#include <algorithm>

#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"

namespace ravo::protocol {
namespace {

// Phrases from the agents' own prompts for a summary, in lower case.
constexpr std::string_view kPrompts[] = {
    "summary of the conversation so far",        // Claude Code, Cline
    "context checkpoint",                        // Codex, pi
    "conversation messages to incorporate",      // pi, for its second summary
    "prefix of a turn that was too large",       // pi, for a long turn
    "summary from the conversation history",     // opencode
    "summary of the conversation before the <",  // opencode, for its second summary
    "generate the <state_snapshot>",             // Qwen Code
    "summary of our conversation so far",        // Continue
};

}  // namespace

bool asks_for_summary(const json::value& request) {
    const json::value* messages = core::find(&request, "messages");
    if (!messages) messages = core::find(&request, "input");
    const auto* list = core::as_array(messages);
    if (!list || list->empty()) return false;
    const json::value& last = list->back();
    if (core::as_text(core::find(&last, "role")) != "user") return false;
    const std::string text = core::ascii_lower(content_value_to_text(core::find(&last, "content")));
    return std::ranges::any_of(
        kPrompts, [&](std::string_view prompt) { return core::contains(text, prompt); });
}

}  // namespace ravo::protocol
