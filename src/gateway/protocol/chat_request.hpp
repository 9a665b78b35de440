// Converts Chat Completions requests for upstreams that only speak Anthropic Messages.
//
// No request is refused. What has no place in Messages is left out.
#pragma once

#include "core/json.hpp"

namespace ravo::protocol {

// With `keep_thoughts`, thoughts beside tool calls go back to the model, without a signature.
json::object chat_to_messages(const json::value& chat, bool keep_thoughts);

}  // namespace ravo::protocol
