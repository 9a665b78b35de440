// The mascot's window and its menu: what pages, the settings and the start of the program do with
// them.
#pragma once

#include "app/runtime.hpp"
#include "core/record_views.hpp"
#include "windowing/shell.hpp"

namespace ravo::windowing {

// Opens, adapts or closes the window as the settings say, and puts its place into them when it had
// to find another one.
core::Result<void> apply_overlay(Shell& shell, settings::OverlayConfig& settings);
// At the start of the program.
core::Result<void> restore_overlay(app::AppRuntime& runtime, Shell& shell);

settings::OverlayConfig get_overlay_config(app::AppRuntime& runtime);
core::Result<void> set_overlay_config(app::AppRuntime& runtime, Shell& shell,
                                      const settings::OverlayConfig& settings);
core::Result<void> patch_overlay_config(app::AppRuntime& runtime, Shell& shell,
                                        const core::Changes<settings::OverlayConfig>& patch);

// The place of a window as pages get it: [x, y].
using Place = std::vector<std::int32_t>;

core::Result<void> overlay_start_drag(Shell& shell);
core::Result<Place> pet_finish_drag(app::AppRuntime& runtime, Shell& shell, bool snap);
core::Result<Place> pet_roam_to(Shell& shell, std::int32_t x, std::int32_t y);
// Where the pointer is, seen from the window's corner.
core::Result<Place> pet_global_cursor(Shell& shell);
core::Result<void> pet_set_clickable(Shell& shell, bool enabled);
// He takes clicks where he is drawn: in boxes of [left, top, width, height], in logical pixels.
core::Result<void> pet_set_outline(Shell& shell,
                                   const std::vector<std::vector<std::int32_t>>& boxes);

core::Result<void> pet_open_menu(Shell& shell);
void pet_close_menu(Shell& shell);

core::Result<void> focus_main_window(Shell& shell);
void open_settings_tab(Shell& shell, const std::string& tab);

}  // namespace ravo::windowing
