// Makes a gateway answer, in this program or else in the background, and stops every one of them.
//
// Whether a gateway is there is always found out by asking it, never from a process or a listener.
// One that answers is used, also when another program runs it.
#pragma once

#include <string>

#include "app/runtime.hpp"

namespace ravo::app {

// Answers the address of the gateway. The agents that are taken over are pointed at one that was
// started.
net::Task<core::Result<std::string>> ensure_gateway_running(AppRuntime& runtime);

// For the start of a takeover. A page that reads "gateway_not_running:" at the front of the failure
// can offer to start one.
net::Task<core::Result<void>> ensure_gateway_for_takeover(AppRuntime& runtime, bool may_start);

// The gateway of this program and all others on the same settings.
net::Task<void> stop_gateway_core(AppRuntime& runtime);
// The same, and fails when one still answers: that of the window program ends only there.
net::Task<core::Result<void>> stop_gateway(AppRuntime& runtime);

// Ends the background gateway of an earlier version on these settings. Such a gateway can't tell
// whose it is, so nothing finds it any more, and it would keep the port.
net::Task<void> end_outdated_gateway(AppRuntime& runtime);

// Starts a gateway of its own process unless there is one, and tells whether it answers in the end.
net::Task<core::Result<bool>> start_in_background(AppRuntime& runtime, int attempts);

// Gives a process that was just started half a second for each attempt to answer, on any port
// of the settings.
net::Task<bool> wait_for_gateway(AppRuntime& runtime, int attempts);

}  // namespace ravo::app
