// An answer in the Messages protocol has two forms: one JSON document, or events that tell it.
//
// These functions turn one form into the other: clients get the one that they asked for.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// All the events of an answer that is complete.
std::string messages_events(const json::object& answer);

// The same for the text that an upstream sent. Fails when it is no answer.
core::Result<std::string> replay_messages_answer(std::string_view answer);

// Puts an event stream together to an answer. Fails when the stream is empty or breaks off.
core::Result<std::string> collect_messages_stream(std::string_view events);

}  // namespace ravo::protocol
