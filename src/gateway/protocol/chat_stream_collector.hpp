// Chat Completions answers in their other form, for upstreams that ignore what `stream` asked for.
//
// The client gets the form it asked for, in all three protocols: convert the result of these
// functions as if the upstream had sent it.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo::protocol {

// The whole answer that an event stream tells piece by piece. Fails when the stream tells an error
// or nothing at all.
core::Result<std::string> collect_chat_stream(std::string_view events);

// An event stream that tells a whole answer. Fails when that is no JSON.
core::Result<std::string> replay_chat_answer(std::string_view answer);

}  // namespace ravo::protocol
