// Starts a program when the user logs in.
//
// macOS uses a launch agent for this, other desktops a file in the user's autostart folder.
#pragma once

#include <filesystem>
#include <string>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

core::Result<void> set_autostart(bool enabled, const std::filesystem::path& program,
                                 const std::filesystem::path& home,
                                 const core::Environment& environment);

// Corrects the entry of a program that has moved to another folder. Does nothing when there is
// none.
core::Result<void> correct_autostart(const std::filesystem::path& program,
                                     const std::filesystem::path& home,
                                     const core::Environment& environment);

// The first is for macOS, the second for other desktops. set_autostart chooses between them.
core::Result<void> set_launch_agent(bool enabled, const std::filesystem::path& program,
                                    const std::filesystem::path& home,
                                    const core::Environment& environment);
core::Result<void> set_autostart_entry(bool enabled, const std::filesystem::path& program,
                                       const std::filesystem::path& home,
                                       const core::Environment& environment);

}  // namespace ravo::platform
