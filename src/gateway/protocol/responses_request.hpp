// Converts Responses requests for upstreams that speak Chat Completions.
//
// `input` contains the whole conversation, which becomes messages. No request is refused. Members
// that Chat Completions don't know are repaired or left out.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

struct ChatRequest {
    json::value body;
    ChatToolMeta tools;  // needed to convert the answer
};

// An empty request is null. `default_max_tokens` applies when the client sets no limit. Thoughts
// are left out. With `keep_thoughts`, the model gets back its thoughts next to tool calls.
ChatRequest responses_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens,
                              bool keep_thoughts = false);

}  // namespace ravo::protocol
