// An answer in the Messages protocol has two forms: one JSON document, or events that tell it.
//
// Clients get the form that they asked for, also when an upstream, or the gateway itself, has the
// other one.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// All the events of an answer that is complete.
std::string messages_events(const json::object& answer);

// The same for what an upstream sent. Fails when that is no answer.
core::Result<std::string> replay_messages_answer(std::string_view answer);

// The answer that an event stream tells. Fails when the stream has none or stops before its end.
core::Result<std::string> collect_messages_stream(std::string_view events);

}  // namespace ravo::protocol
