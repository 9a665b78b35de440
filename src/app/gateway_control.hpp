// Makes a gateway answer: that of this program or, when it can't, one in the background.
//
// Whether a gateway is there is always found out by asking it, never from a process or a listener.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Starts a gateway unless one answers, and points the clients at it.
net::Task<core::Result<void>> ensure_gateway_listening(AppRuntime& runtime);

// For the start of a takeover. A page that reads "gateway_not_running:" at the front of the failure
// can offer to start one.
net::Task<core::Result<void>> ensure_gateway_for_takeover(AppRuntime& runtime, bool may_start);

// Gives a process that was just started half a second for each attempt to answer, on whichever port
// it finds free.
net::Task<bool> wait_for_gateway(AppRuntime& runtime, int attempts);

}  // namespace ravo::app
