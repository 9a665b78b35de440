#include "gateway/protocol/chat_way.hpp"

#include "core/text.hpp"

namespace ravo::protocol {
namespace {

// Null when every tool call has its thoughts, or there are no messages.
json::value with_thoughts_everywhere(const json::value* messages) {
    json::value changed;
    const auto* list = core::as_array(messages);
    for (std::size_t i = 0; list && i < list->size(); ++i) {
        const json::value& message = (*list)[i];
        if (!core::as_array(core::find(&message, "tool_calls"))) continue;
        const json::value* thoughts = core::find(&message, "reasoning_content");
        if (!core::as_text(thoughts).value_or("").empty()) continue;
        if (changed.is_null()) changed = *list;
        // An empty text counts as none.
        changed.get_array()[i].get_object()["reasoning_content"] = " ";
    }
    return changed;
}

}  // namespace

std::vector<ChatWay> ways_after(const ChatWay& refused, std::string_view refusal) {
    using Thoughts = ChatWay::Thoughts;
    std::vector<ChatWay> ways;
    const bool about_thoughts = refused.as_messages
                                    ? core::contains_any(refusal, {"thinking", "signature"})
                                    : core::contains(refusal, "reasoning_content");
    const auto try_thoughts = [&](Thoughts thoughts) {
        if (!about_thoughts || thoughts == refused.thoughts) return;
        ways.push_back(refused);
        ways.back().thoughts = thoughts;
    };
    // Chat upstreams miss them, Messages upstreams find no signature of theirs beside them.
    try_thoughts(refused.as_messages ? Thoughts::Elsewhere : Thoughts::Demanded);
    try_thoughts(refused.as_messages ? Thoughts::Demanded : Thoughts::Elsewhere);
    if (core::contains(refusal, "max_completion_tokens") && !refused.max_completion_tokens) {
        ways.push_back(refused);
        ways.back().max_completion_tokens = true;
    }
    return ways;
}

void write_chat_way(RequestEdit& body, const ChatWay& way) {
    if (way.thoughts == ChatWay::Thoughts::Demanded)
        if (json::value changed = with_thoughts_everywhere(body.find("messages"));
            !changed.is_null())
            body.set("messages", std::move(changed));
    if (const json::value* limit = body.find("max_tokens"); limit && way.max_completion_tokens) {
        if (!body.find("max_completion_tokens")) body.set("max_completion_tokens", *limit);
        body.drop("max_tokens");
    }
}

}  // namespace ravo::protocol
