// Makes a profile for an unknown agent from one of its configuration files.
#pragma once

#include <filesystem>

#include "takeover/profiles.hpp"

namespace ravo::takeover {

// Guesses from the words in the file which variables the agent reads. The caller must store the
// profile.
core::Result<TakeoverProfile> parse_config_file_heuristic(const std::filesystem::path& file);

}  // namespace ravo::takeover
