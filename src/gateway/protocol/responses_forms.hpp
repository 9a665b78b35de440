// An answer in the Responses protocol has two forms: one JSON document, or events that tell it.
//
// These functions turn one form into the other: clients get the one that they asked for.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// All the events of an answer that is complete.
std::string responses_events(const json::object& answer);

// The same for the text that an upstream sent. Fails when it is no answer.
core::Result<std::string> replay_responses_answer(std::string_view answer);

// The answer that closes an event stream. Fails when the stream has none.
core::Result<std::string> collect_responses_stream(std::string_view events);

}  // namespace ravo::protocol
