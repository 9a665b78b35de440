// Which free routes answer at this moment. It asks as little as possible, because the user waits.
#pragma once

#include <vector>

#include "net/task.hpp"
#include "settings/free_routes.hpp"

namespace ravo::free_models {

// Asks all routes at once for a word or two; one verdict for each, in the order of the routes.
// Only the status counts.
net::Task<std::vector<settings::FreeModelProbe>> probe_free_models(
    const settings::FreeRoutes& free_routes);

}  // namespace ravo::free_models
