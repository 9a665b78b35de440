// Files and folders, opened with whatever program the user has chosen for them.
#pragma once

#include <filesystem>
#include <string_view>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::platform {

// "macOS" or "Linux".
std::string_view host_system();
// The command that opens what it is given.
std::string_view system_opener();

// Fails when there is no such program, or when it says at once that it can't.
core::Result<void> open_path(const std::filesystem::path& path,
                             const core::Environment& environment);

}  // namespace ravo::platform
