// The size of the main window, kept from one run to the next.
#pragma once

#include <filesystem>
#include <optional>

#include "windowing/placement.hpp"

namespace ravo::windowing {

// Nothing, and a word in the log, when the file is damaged.
std::optional<WindowSize> load_window_size(const std::filesystem::path& config_dir);
// A failure costs nothing but the size.
void save_window_size(const std::filesystem::path& config_dir, const WindowSize& size);

}  // namespace ravo::windowing
