// Converts Chat Completions requests for upstreams that only speak Anthropic Messages.
//
// No request is refused. What has no place in Messages is left out.
#pragma once

#include "core/json.hpp"
#include "gateway/protocol/dialect.hpp"

namespace ravo::protocol {

// The dialect tells whether thoughts beside tool calls go back to the model, without a signature,
// and whether the upstream knows marks for its cache.
json::object chat_to_messages(const json::value& chat, const Dialect& dialect);

}  // namespace ravo::protocol
