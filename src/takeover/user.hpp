// Whose agents are taken over: where the user's files are and which variables name other places.
#pragma once

#include <filesystem>

#include "core/environment.hpp"

namespace ravo::takeover {

struct User {
    std::filesystem::path home;  // empty when the system doesn't tell
    core::Environment environment;
};

}  // namespace ravo::takeover
