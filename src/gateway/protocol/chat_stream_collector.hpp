// Turns a whole Chat Completions answer into an event stream, and the other way round.
//
// Some upstreams ignore `stream` and send the form that the client did not ask for.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo::protocol {

// Puts a stream together to a whole answer. Fails when the stream is empty or holds an error.
core::Result<std::string> collect_chat_stream(std::string_view events);

// Splits a whole answer into an event stream. Fails when the answer is not JSON.
core::Result<std::string> replay_chat_answer(std::string_view answer);

}  // namespace ravo::protocol
