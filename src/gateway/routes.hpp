// The gateway's paths: what each path returns, and who may use it.
#pragma once

#include "net/http.hpp"

namespace ravo::gateway {

class GatewayState;

// The state must outlive the server that uses the handler.
net::Handler routes(GatewayState& state);

}  // namespace ravo::gateway
