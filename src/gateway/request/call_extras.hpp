// What a vendor adds to the calls of its models and wants back with them.
//
// Gemini signs its calls and goes on badly, or not at all, when a signature is missing. Clients
// drop members that they don't know, so the gateway remembers them for a while.
#pragma once

#include "gateway/protocol/request_body.hpp"
#include "gateway/request/request.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// Returns the same answer in Chat Completions. Additions to calls are remembered while it passes
// by.
net::BodyPtr keep_call_extras(net::BodyPtr answer, bool is_events, GatewayState& state,
                              const settings::ProviderConfig& provider);

// Puts the additions back into the calls of a Chat Completions request, as far as this provider's
// model has made them.
void put_in_call_extras(protocol::RequestEdit& chat, GatewayState& state,
                        const settings::ProviderConfig& provider);

}  // namespace ravo::gateway
