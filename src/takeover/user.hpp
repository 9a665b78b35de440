// The user whose agents are taken over: the home directory and the environment variables.
#pragma once

#include <filesystem>

#include "core/environment.hpp"

namespace ravo::takeover {

struct User {
    std::filesystem::path home;  // empty when it is unknown
    core::Environment environment;
};

}  // namespace ravo::takeover
