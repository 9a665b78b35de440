// Brings the gateway back when it has gone although the user wants one.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Never ends by itself. Looks every 20 seconds, at the gateway that clients use.
net::Task<void> watch_gateway(AppRuntime& runtime, net::Sleep sleep = net::sleep);

}  // namespace ravo::app
