// Chat Completions requests for upstreams that only speak Anthropic Messages.
//
// Nothing is refused; what Messages have no place for is left out.
#pragma once

#include "core/json.hpp"

namespace ravo::protocol {

// With `keep_thoughts`, the thoughts beside tool calls go back to the model; they carry no
// signature.
json::object chat_to_messages(const json::value& chat, bool keep_thoughts);

}  // namespace ravo::protocol
