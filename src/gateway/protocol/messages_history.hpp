// A replayed conversation, in the form that vendors of Messages insist on.
//
// Parts of it may come from Chat Completions upstreams. Their thoughts carry no signature, and
// their calls may have ids of another form: one of these, and the vendor refuses the request and
// every later one.
#pragma once

#include "core/json.hpp"

namespace ravo::protocol {

// The `messages` to send instead; null when they are fine as they are. Some vendors sign nothing
// and want the thoughts back all the same.
json::value fit_messages_history(const json::value* messages, bool keep_unsigned_thoughts);

}  // namespace ravo::protocol
