// Tests the free routes: which of them answer, how fast, and whether their models can call tools.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/clock.hpp"
#include "net/task.hpp"
#include "settings/free_routes.hpp"

namespace ravo::free_models {

struct TestPlan {
    std::string model = {};                                // blank: all routes
    std::optional<std::chrono::milliseconds> budget = {};  // for all routes together
    bool force = false;                                    // also tests routes with a recent result
};

// Returns one result for each route, in the order of the routes. After `budget`, older results are
// used. A route without any result is left out. New results are stored in `config_dir`.
net::Task<std::vector<settings::FreeModelProbe>> test_free_models(
    const settings::FreeRoutes& free_routes, std::filesystem::path config_dir, TestPlan plan,
    const core::Clock& clock);

}  // namespace ravo::free_models
