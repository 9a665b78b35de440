// Anthropic Messages requests for upstreams that only speak Chat Completions.
//
// Nothing is refused; what Chat Completions has no place for is left out, and so are tools that
// only the vendor could run: the model says that it can't, where a call would come to nothing.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// The Chat body for `upstream_model`. The default applies when the client set no limit. Thoughts
// become part of the text; with `keep_thoughts`, those beside tool calls go back as thoughts.
json::object messages_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens,
                              bool keep_thoughts = false);

// What the way back needs to know of a request's tools.
struct MessagesTools {
    // Names that are too long for Chat Completions: those that they have there, and the client's.
    std::map<std::string, std::string, std::less<>> long_names;
    // Clients tell the calls of a conversation apart by their ids, and forget a second one of the
    // same id. Some upstreams give none, or begin anew with every answer.
    CallIds ids;

    std::string_view restore_name(std::string_view upstream_name) const;
};
MessagesTools messages_tools(const json::value& request);

}  // namespace ravo::protocol
