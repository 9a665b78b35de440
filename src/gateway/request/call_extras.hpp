// What a vendor adds to the calls of its models and wants back with them.
//
// Gemini signs its calls and goes on badly, or not at all, when a signature is missing. Clients
// drop members that they don't know, so the gateway remembers them for a while.
#pragma once

#include "gateway/protocol/request_body.hpp"
#include "gateway/request/request.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// The same answer in Chat Completions, whose additions are kept while it passes by.
net::BodyPtr keep_call_extras(net::BodyPtr answer, bool is_events, GatewayState& state,
                              const settings::ProviderConfig& provider);

// Adds them to the calls in a Chat Completions request that this provider's model has made.
void put_in_call_extras(protocol::RequestEdit& chat, GatewayState& state,
                        const settings::ProviderConfig& provider);

}  // namespace ravo::gateway
