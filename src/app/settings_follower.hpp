// Settings are changed by several programs and by hand. A running gateway obeys each change.
#pragma once

#include <chrono>
#include <thread>

#include "app/runtime.hpp"

namespace ravo::app {

// For as long as the result lives, this program's gateway and console move to where the settings
// want them, and agents that are taken over get the key and the address of a gateway that answers.
// What could not be done is tried again after some minutes.
[[nodiscard]] std::jthread keep_following_settings(
    AppRuntime& runtime, std::chrono::milliseconds every = std::chrono::seconds(2));

}  // namespace ravo::app
