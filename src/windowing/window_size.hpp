// The size of the main window, kept from one run to the next.
#pragma once

#include <filesystem>
#include <optional>

#include "windowing/placement.hpp"

namespace ravo::windowing {

// Nothing, and a word in the log, when the file is damaged.
std::optional<WindowSize> load_window_size(const std::filesystem::path& config_dir);
// When it fails, only the size is lost.
void save_window_size(const std::filesystem::path& config_dir, const WindowSize& size);

}  // namespace ravo::windowing
