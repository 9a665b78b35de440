// Runs in the background when the main window is open.
#pragma once

#include "commands/command.hpp"

namespace ravo::desktop {

// Restores the state from before the program ended: agents, gateway, console and mascot. A failure
// of one doesn't stop the others.
void start_up(const commands::Context& context);

}  // namespace ravo::desktop
