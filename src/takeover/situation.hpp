// What everything about agents works with: who the user is, and what the gateway is like now.
#pragma once

#include <filesystem>
#include <vector>

#include "core/clock.hpp"
#include "settings/config.hpp"
#include "settings/free_routes.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

struct Situation {
    std::filesystem::path config_dir;
    settings::AppConfig config;                    // its port is the one that answers
    User user;                                     // its environment follows what is written
    std::vector<settings::FreeModelProbe> probes;  // what is known of the free models
    const core::Clock& clock;
    std::filesystem::path cli{};  // the program that agents know as "ravo-cli"
};

}  // namespace ravo::takeover
