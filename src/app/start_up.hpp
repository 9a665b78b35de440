// What the desktop program does with the gateway and the agents when it starts, and when the user
// quits.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Updates the settings of earlier versions, points agents at the gateway again, and starts the
// gateway if the user wants that. A failure is logged and doesn't stop the rest.
net::Task<void> maybe_autostart_gateway(AppRuntime& runtime);

// Gives back the agents' own settings and stops every gateway, even if the settings say otherwise.
net::Task<core::Result<void>> apply_quit_behavior(AppRuntime& runtime);

}  // namespace ravo::app
