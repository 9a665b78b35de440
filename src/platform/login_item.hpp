// Programs that start when their user logs in.
//
// macOS keeps a launch agent for each; other desktops read a file in the user's autostart folder.
#pragma once

#include <filesystem>
#include <string>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

core::Result<void> set_autostart(bool enabled, const std::filesystem::path& program,
                                 const std::filesystem::path& home,
                                 const core::Environment& environment);

// The two forms of it.
core::Result<void> set_launch_agent(bool enabled, const std::filesystem::path& program,
                                    const std::filesystem::path& home,
                                    const core::Environment& environment);
core::Result<void> set_autostart_entry(bool enabled, const std::filesystem::path& program,
                                       const std::filesystem::path& home,
                                       const core::Environment& environment);

}  // namespace ravo::platform
