// A Responses request for an upstream that speaks Chat Completions.
//
// The gateway stores no responses: clients replay the whole conversation in `input`, and all of it
// becomes messages. What Chat Completions cannot take is repaired or left out, never refused.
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

// An empty request is null. `default_max_tokens` counts when the client sets no limit. Thoughts are
// left out; with `keep_thoughts`, those that led to tool calls go back beside them.
ChatRequest responses_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens,
                              bool keep_thoughts = false);

}  // namespace ravo::protocol
