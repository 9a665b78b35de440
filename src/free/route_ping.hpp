// Finds out which free routes answer now. It asks very short questions, because the user is
// waiting.
#pragma once

#include <vector>

#include "net/task.hpp"
#include "settings/free_routes.hpp"

namespace ravo::free_models {

// Asks all routes at the same time and returns one result for each, in the order of the routes.
// Only the status of the answer matters.
net::Task<std::vector<settings::FreeModelProbe>> probe_free_models(
    const settings::FreeRoutes& free_routes);

}  // namespace ravo::free_models
