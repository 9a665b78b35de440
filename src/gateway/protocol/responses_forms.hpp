// An answer in the Responses protocol has two forms: one JSON document, or a stream of events.
//
// These functions convert one form into the other, because clients must get the form that they
// asked for.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// Returns the events for a complete answer.
std::string responses_events(const json::object& answer);

// Returns the events for an answer that an upstream sent as text. Fails when the text is no answer.
core::Result<std::string> replay_responses_answer(std::string_view answer);

// Returns the whole answer, which is in the last event of a stream. Fails when the stream has none.
core::Result<std::string> collect_responses_stream(std::string_view events);

}  // namespace ravo::protocol
