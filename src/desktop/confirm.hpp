// Asks the user before an action that breaks off answers, as the pages do.
#pragma once

#include <functional>
#include <string>

#include "commands/command.hpp"

namespace ravo::desktop {

// Calls `act` on the main thread. While requests still wait for the rest of their answers, the user
// must press the button `yes` first, which is named after the action.
void act_when_confirmed(const commands::Context& context, const std::string& yes,
                        std::function<void()> act);

}  // namespace ravo::desktop
