// Finds out whether a model that was offered tools calls one.
//
// A model that calls none may be asked again. The client must not see the first answer then, so it
// is held back.
#pragma once

#include "net/http.hpp"

namespace ravo::gateway {

struct HeldChat {
    net::BodyPtr answer;  // the whole answer, from its first byte
    bool called_tool = false;
};

// Reads an event stream until the model calls a tool, or to its end.
net::Task<core::Result<HeldChat>> hold_chat_sse(net::BodyPtr answer);
// Reads a whole JSON answer. `called_tool` is also true for a document that is no model's answer.
net::Task<core::Result<HeldChat>> hold_chat_json(net::BodyPtr answer);

}  // namespace ravo::gateway
