// What the gateway says about itself.
#pragma once

#include "gateway/request/state.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

net::Response health(GatewayState& state);

// The names under which clients can ask for models: one for each enabled provider and box.
net::Response models(GatewayState& state);

net::Response traffic_endpoint(GatewayState& state);

// What the user's working rules add to requests right now.
net::Response workspace_rules_preview(GatewayState& state);

// Passes a message on to the user's chat robot.
net::Task<net::Response> notify_endpoint(GatewayState& state, net::Request request);

}  // namespace ravo::gateway
