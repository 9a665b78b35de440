// Converts a whole Chat Completions answer into an event stream, and an event stream into a whole
// answer.
//
// Some upstreams ignore `stream` and send the form that the client did not ask for.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo::protocol {

// Makes a whole answer from a stream. Fails when the stream is empty or contains an error.
core::Result<std::string> collect_chat_stream(std::string_view events);

// Makes an event stream from a whole answer. Fails when the answer is not JSON.
core::Result<std::string> replay_chat_answer(std::string_view answer);

}  // namespace ravo::protocol
