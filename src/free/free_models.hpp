// The free routes put to the test: which answer, how fast, and which call tools.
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
    std::string model = {};                                // blank: those of all routes
    std::optional<std::chrono::milliseconds> budget = {};  // for all of them together
    bool force = false;                                    // also where a fresh verdict is known
};

// One verdict for each route of which anything is known, in their order. When the budget is spent,
// earlier verdicts fill in. What was found is remembered in `config_dir`.
net::Task<std::vector<settings::FreeModelProbe>> test_free_models(
    const settings::FreeRoutes& free_routes, std::filesystem::path config_dir, TestPlan plan,
    const core::Clock& clock);

}  // namespace ravo::free_models
