// While the program runs, the free routes are tried again and again, so that the free provider can
// leave one that has become slow or has gone.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// One pass: asks where nothing fresh is known and, where the user allows it, moves the free
// provider to the best route.
net::Task<core::Result<void>> run_idle_cycle(AppRuntime& runtime, const core::Clock& clock);

// For ever: a pass after each pause that the settings name, as long as the free provider is in use.
// Give it to the runtime's loops.
net::Task<> probe_while_idle(AppRuntime& runtime, const core::Clock& clock = core::Clock::system(),
                             net::Sleep sleep = net::sleep);

}  // namespace ravo::app
