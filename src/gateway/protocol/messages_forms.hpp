// An answer in the Messages protocol has two forms: one JSON document, or a stream of events.
//
// These functions convert one form into the other, because clients must get the form that they
// asked for.
#pragma once

#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// Adds the usage that one event reports. The last count is right, but some upstreams write 0 or
// null for a count that they have reported before.
void add_usage(json::object& all, const json::value* usage);

// Returns the events for a complete answer.
std::string messages_events(const json::object& answer);

// Returns the events for an answer that an upstream sent as text. Fails when the text is no answer.
core::Result<std::string> replay_messages_answer(std::string_view answer);

// Makes a whole answer from an event stream. Fails when the stream is empty or breaks off.
core::Result<std::string> collect_messages_stream(std::string_view events);

}  // namespace ravo::protocol
