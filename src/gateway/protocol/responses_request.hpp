// Converts Responses requests for upstreams that speak Chat Completions.
//
// `input` contains the whole conversation, which becomes messages. No request is refused. What has
// no place in Chat Completions is repaired or left out.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

struct ChatRequest {
    json::value body;
    ChatToolMeta tools;  // for the way back
};

// An empty request is null. `default_max_tokens` applies when the client sets no limit. Thoughts
// are left out; with `keep_thoughts`, thoughts beside tool calls go back to the model.
ChatRequest responses_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens,
                              bool keep_thoughts = false);

}  // namespace ravo::protocol
