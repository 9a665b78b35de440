// What happens in the background once the main window is open.
#pragma once

#include "commands/command.hpp"

namespace ravo::desktop {

// Brings back what was there when the program ended: agents, gateway, console, mascot. Nothing that
// fails keeps the rest from starting.
void start_up(const commands::Context& context);

}  // namespace ravo::desktop
