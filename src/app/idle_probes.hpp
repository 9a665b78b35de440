// While the program runs, it tests the free routes again and again. So the free provider can leave
// a route that has become slow or has gone.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Tests the routes once, except those with a recent result. If the user allows it, the free
// provider then moves to the best route.
net::Task<core::Result<void>> run_idle_cycle(AppRuntime& runtime, const core::Clock& clock);

// Never ends. Tests the routes regularly, as often as the settings say, as long as the free
// provider is in use. Give this task to the runtime's loops.
net::Task<> probe_while_idle(AppRuntime& runtime, const core::Clock& clock = core::Clock::system(),
                             net::Sleep sleep = net::sleep);

}  // namespace ravo::app
