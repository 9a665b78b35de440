// Repairs the tool calls of a replayed conversation, so that Chat Completions upstreams accept it.
//
// Clients replay calls under their own names, calls without results, arguments that are no JSON,
// and results without calls. Strict upstreams refuse a request that contains one of these.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// Afterwards every call names a tool as the upstream knows it, has arguments and an id of its own,
// and is answered once, right behind the message that makes it. A `namespace` beside the name of a
// call's function tells which of several tools the client meant.
void repair_tool_history(json::array& messages, const ChatToolMeta& meta);

// Always the text of a JSON object: what is none becomes its member `input`.
std::string canonicalize_tool_arguments(std::string_view arguments);

// A string as it is, null as nothing, anything else as its JSON text.
std::string arguments_to_raw_string(const json::value& arguments);

}  // namespace ravo::protocol
