// Converts Chat Completions requests for upstreams that only speak Anthropic Messages.
//
// No request is refused. Members that Messages doesn't know are left out.
#pragma once

#include "core/json.hpp"
#include "gateway/protocol/dialect.hpp"

namespace ravo::protocol {

// `dialect` says whether the model gets back its thoughts next to tool calls, without a signature.
// It also says whether the upstream knows marks for its cache.
json::object chat_to_messages(const json::value& chat, const Dialect& dialect);

}  // namespace ravo::protocol
