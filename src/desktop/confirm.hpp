// Asks the user before an action that is bad for requests on their way, as the pages do.
#pragma once

#include <functional>
#include <string>

#include "commands/command.hpp"

namespace ravo::desktop {

inline constexpr const char* kQuitBreaksThem = "现在退出就断了。";

// Calls `act` on the main thread. While requests still wait for the rest of their answers, the user
// must press the button `yes` first. `loss` tells what the action costs.
void act_when_confirmed(const commands::Context& context, const std::string& yes,
                        const std::string& loss, std::function<void()> act);

}  // namespace ravo::desktop
