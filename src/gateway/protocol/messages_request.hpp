// Converts Anthropic Messages requests for upstreams that only speak Chat Completions.
//
// No request is refused. Members that Chat Completions don't know are left out, and so are tools
// that only the vendor can run. Without such a tool, the model says that it can't do the task.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// `default_max_tokens` applies when the client sets no limit. Thoughts become part of the text.
// With `keep_thoughts`, thoughts next to tool calls stay thoughts.
json::object messages_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens,
                              bool keep_thoughts = false);

// What the conversion of the answer needs to know about the request's tools.
struct MessagesTools {
    // Names that are too long for Chat Completions. The key is the short name.
    std::map<std::string, std::string, std::less<>> long_names;
    // New ids for the calls. Clients ignore a second call with the same id, and some upstreams give
    // no ids, or count from 0 in every answer.
    CallIds ids;

    std::string_view restore_name(std::string_view upstream_name) const;
};
MessagesTools messages_tools(const json::value& request);

}  // namespace ravo::protocol
