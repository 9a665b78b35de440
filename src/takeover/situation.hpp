// What the functions for agents need to know: the user, the gateway's settings and its present
// state.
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
    settings::AppConfig config;                    // its port is the one that the gateway uses now
    User user;                                     // its environment changes with the start-up file
    std::vector<settings::FreeModelProbe> probes;  // the latest probes of the free models
    const core::Clock& clock;
    std::filesystem::path cli{};  // the program that the command "ravo-cli" starts
};

}  // namespace ravo::takeover
