#include "gateway/protocol/messages_history.hpp"

#include <algorithm>

#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;

// Returns the member that contains the id of a call, or null when the block has none.
const char* id_member(const json::value& block) {
    const auto type = as_text(find(&block, "type"));
    return type == "tool_use" ? "id" : type == "tool_result" ? "tool_use_id" : nullptr;
}

}  // namespace

json::value fit_messages_history(const json::value* messages, bool keep_unsigned_thoughts) {
    const auto lacks = [](const json::value& block, const char* member) {
        return as_text(find(&block, member)).value_or("").empty();
    };
    // Whether vendors refuse a block. Empty texts come from answers without a word.
    const auto is_refused = [&](const json::value& block) {
        const auto type = as_text(find(&block, "type"));
        if (type == "thinking") return !keep_unsigned_thoughts && lacks(block, "signature");
        return type == "text" && lacks(block, "text");
    };
    const auto has_other_id = [](const json::value& block) {
        const char* member = id_member(block);
        const auto id = member ? as_text(find(&block, member)) : std::nullopt;
        return id && fit_call_id(*id) != *id;
    };
    const auto needs_change = [&](const json::value& message) {
        const auto* blocks = core::as_array(find(&message, "content"));
        const bool replayed = as_text(find(&message, "role")) == "assistant";
        return blocks && std::ranges::any_of(*blocks, [&](const json::value& block) {
                   return (replayed && is_refused(block)) || has_other_id(block);
               });
    };

    const auto* list = core::as_array(messages);
    if (!list || std::ranges::none_of(*list, needs_change)) return nullptr;
    json::array fit;
    for (const auto& message : *list) {
        fit.push_back(message);
        if (!needs_change(message)) continue;
        const bool replayed = as_text(find(&message, "role")) == "assistant";
        json::array blocks;
        for (const auto& block : find(&message, "content")->get_array()) {
            if (replayed && is_refused(block)) continue;
            blocks.push_back(block);
            if (has_other_id(block)) {
                json::value& id = *find(&blocks.back(), id_member(block));
                id = fit_call_id(id.get_string());
            }
        }
        if (blocks.empty())
            fit.pop_back();
        else
            fit.back().get_object()["content"] = std::move(blocks);
    }
    return fit;
}

}  // namespace ravo::protocol
