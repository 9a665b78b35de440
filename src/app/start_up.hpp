// What the desktop program does to gateway and agents when it starts and when the user quits.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

// Brings settings of earlier versions up to date, points agents at the gateway again, and starts it
// when the user wants that. What fails is logged, and the rest goes on.
net::Task<void> maybe_autostart_gateway(AppRuntime& runtime);

// Gives agents back what is theirs and stops every gateway, also when the settings say otherwise.
net::Task<core::Result<void>> apply_quit_behavior(AppRuntime& runtime);

}  // namespace ravo::app
