// Starts the gateway again when it no longer answers although the user wants it to run.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Never ends. Every 20 seconds it asks the gateway that clients use.
net::Task<void> watch_gateway(AppRuntime& runtime, net::Sleep sleep = net::sleep);

}  // namespace ravo::app
