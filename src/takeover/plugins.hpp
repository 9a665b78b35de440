// The plug-ins in an agent's folder for them.
//
// Claude Code lists what it has installed in a file there. Beside it are folders of its own, such
// as the copies of marketplaces.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/error.hpp"

namespace ravo::takeover {

struct Plugin {
    std::string name;
    std::filesystem::path folder;
    std::string marketplace;  // empty for a folder that the user put there
};

// Sorted by name. A folder that can't be read is an error.
core::Result<std::vector<Plugin>> plugins_in(const std::filesystem::path& folder);

}  // namespace ravo::takeover
