// Keeps the gateway where clients look for it: at the address in the settings, whoever changed
// them, and running as long as the user wants one.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Never ends by itself. Looks every 20 seconds, at whichever gateway clients use.
net::Task<void> watch_gateway(AppRuntime& runtime, net::Sleep sleep = net::sleep);

}  // namespace ravo::app
