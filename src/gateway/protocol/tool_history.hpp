// Repairs the tool calls of a conversation that a client sends again, so that Chat Completions
// upstreams accept it.
//
// Clients send calls with their own names for the tools, calls without results, arguments that are
// no JSON, and results without calls. Strict upstreams refuse a request that contains one of these.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// Afterwards every call has the upstream's name for the tool, arguments, and an id of its own.
// Every call has one result, right after the message with the call. A `namespace` next to the name
// of a call's function tells which of several tools the client meant.
void repair_tool_history(json::array& messages, const ChatToolMeta& meta);

// Always returns the text of a JSON object. Any other value becomes the object's member `input`.
std::string canonicalize_tool_arguments(std::string_view arguments);

// Returns a string as it is, an empty text for null, and the JSON text of any other value.
std::string arguments_to_raw_string(const json::value& arguments);

}  // namespace ravo::protocol
