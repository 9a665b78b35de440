// Finds the plug-ins that a coding agent has.
//
// Claude Code has a folder for plug-ins. A file in this folder lists the installed plug-ins. The
// folder also holds caches and copies of marketplaces, which are not plug-ins.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/error.hpp"

namespace ravo::takeover {

struct Plugin {
    std::string name;
    std::filesystem::path folder;
    std::string marketplace;  // empty when the user put the folder there
};

// Returns the plug-ins of a folder, sorted by name. Fails when the folder can't be read.
core::Result<std::vector<Plugin>> plugins_in(const std::filesystem::path& folder);

}  // namespace ravo::takeover
