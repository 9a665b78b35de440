// Makes a profile for an unknown agent from one of its configuration files.
#pragma once

#include <filesystem>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// The words in the file tell which variables the agent may read. Only the profile is made; it is
// for the caller to store it.
core::Result<TakeoverProfile> parse_config_file_heuristic(const std::filesystem::path& file);

}  // namespace ravo::takeover
