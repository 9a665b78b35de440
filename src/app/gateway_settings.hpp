// The settings that the user changes on the pages.
#pragma once

#include "app/runtime.hpp"

namespace ravo::app {

settings::AppConfig get_config(AppRuntime& runtime);
core::Result<void> set_failover(AppRuntime& runtime, bool enabled);

}  // namespace ravo::app
