// Several programs change the settings, and users edit them by hand. A running gateway follows each
// change.
#pragma once

#include <chrono>
#include <thread>

#include "app/runtime.hpp"

namespace ravo::app {

// As long as the returned thread runs, this program's gateway and console move when the settings
// change their address. Agents that are taken over get the key and the address of a gateway that
// answers. When something fails, it is tried again after some minutes.
[[nodiscard]] std::jthread keep_following_settings(
    AppRuntime& runtime, std::chrono::milliseconds every = std::chrono::seconds(2));

}  // namespace ravo::app
