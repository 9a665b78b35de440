// The gateway's paths: what each one answers, and who may ask.
#pragma once

#include "net/http.hpp"

namespace ravo::gateway {

class GatewayState;

// The state must outlive the server that uses the handler.
net::Handler routes(GatewayState& state);

}  // namespace ravo::gateway
