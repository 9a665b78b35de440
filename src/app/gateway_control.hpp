// Starts a gateway, in this program or else in the background, and stops all of them.
//
// To find out whether a gateway runs, the program asks it. A process or a listener proves nothing.
// A gateway that answers is used, even if another program runs it.
#pragma once

#include <string>

#include "app/runtime.hpp"

namespace ravo::app {

// Returns the address of the gateway. If a gateway had to be started, the agents that are taken
// over get its address.
net::Task<core::Result<std::string>> ensure_gateway_running(AppRuntime& runtime);

// For the start of a takeover. If there is no gateway and `may_start` is false, the error begins
// with "gateway_not_running:". A page that reads this can offer to start a gateway.
net::Task<core::Result<void>> ensure_gateway_for_takeover(AppRuntime& runtime, bool may_start);

// Whether the user has stopped the gateway and none answers since then.
net::Task<bool> is_gateway_switched_off(AppRuntime& runtime);

// Stops the gateway of this program, and all gateway processes on the same settings.
net::Task<void> stop_own_gateways(AppRuntime& runtime);
// Stops the same gateways as stop_own_gateways, and fails when one still answers. The gateway of
// the window program can only be stopped there.
net::Task<core::Result<void>> stop_gateway(AppRuntime& runtime);

// Starts a gateway process unless there is one. Returns whether a gateway answers in the end.
net::Task<core::Result<bool>> start_in_background(AppRuntime& runtime, int attempts);

// Waits until a process that was just started answers, on any port of the settings. Each attempt
// takes half a second.
net::Task<bool> wait_for_gateway(AppRuntime& runtime, int attempts);

}  // namespace ravo::app
