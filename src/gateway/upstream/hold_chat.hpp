// Whether a model that was offered tools uses them.
//
// A model that calls none may be asked again. Its first answer must not have reached the client by
// then, so it is held back. An answer that goes to the client in any case is only watched.
#pragma once

#include <functional>

#include "net/http.hpp"

namespace ravo::gateway {

struct HeldChat {
    net::BodyPtr answer;  // from its first byte on
    bool called_tool = false;
};

// Reads an event stream until the model calls a tool, or to its end.
net::Task<core::Result<HeldChat>> hold_chat_sse(net::BodyPtr answer);
// Reads a whole JSON answer. What is no answer of a model passes as one with a tool call.
net::Task<core::Result<HeldChat>> hold_chat_json(net::BodyPtr answer);

// The same event stream while it comes. `only_talked` is called at its end unless the model called
// a tool.
net::BodyPtr watch_for_tools(net::BodyPtr answer, std::function<void()> only_talked);

}  // namespace ravo::gateway
