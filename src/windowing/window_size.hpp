// Remembers the size of the main window for the next start.
#pragma once

#include <filesystem>
#include <optional>

#include "windowing/placement.hpp"

namespace ravo::windowing {

// Returns nothing when the file is damaged, and logs that.
std::optional<WindowSize> load_window_size(const std::filesystem::path& config_dir);
// Ignores failures, because only the size would be lost.
void save_window_size(const std::filesystem::path& config_dir, const WindowSize& size);

}  // namespace ravo::windowing
