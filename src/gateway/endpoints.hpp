// The requests that the gateway answers itself, without an upstream.
#pragma once

#include "gateway/request/state.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

net::Response health(GatewayState& state);

// Lists the names under which clients can ask for models: one for each enabled provider and box.
net::Response models(GatewayState& state);

net::Response traffic_endpoint(GatewayState& state);

// Returns what the user's working rules add to requests at the moment.
net::Response workspace_rules_preview(GatewayState& state);

// Sends a message to the user's chat robot.
net::Task<net::Response> notify_endpoint(GatewayState& state, net::Request request);

}  // namespace ravo::gateway
