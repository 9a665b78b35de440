// Holds a Chat Completions answer back until it is certain that the client gets it.
//
// A model that was offered tools and only talks may be asked again; nothing of its first answer can
// have gone out by then.
#pragma once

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

}  // namespace ravo::gateway
