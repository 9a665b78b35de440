// Controls the mascot's window and its menu, for pages, for the settings and at the start of the
// program.
#pragma once

#include "app/runtime.hpp"
#include "core/record_views.hpp"
#include "windowing/shell.hpp"

namespace ravo::windowing {

// Call this at the start of the program. It opens the mascot's window if the settings say so.
core::Result<void> restore_overlay(app::AppRuntime& runtime, Shell& shell);

// Puts the mascot where the user left him. While that monitor is gone, he stands on another one.
// Call this when the monitors have changed.
void keep_on_screen(app::AppRuntime& runtime, Shell& shell);

settings::OverlayConfig get_overlay_config(app::AppRuntime& runtime);
core::Result<void> set_overlay_config(app::AppRuntime& runtime, Shell& shell,
                                      const settings::OverlayConfig& settings);
core::Result<void> patch_overlay_config(app::AppRuntime& runtime, Shell& shell,
                                        const core::Changes<settings::OverlayConfig>& patch);

// The place of a window as [x, y], which is the form for pages.
using Place = std::vector<std::int32_t>;

core::Result<void> overlay_start_drag(Shell& shell);
core::Result<Place> pet_finish_drag(app::AppRuntime& runtime, Shell& shell, bool snap);
core::Result<Place> pet_roam_to(Shell& shell, std::int32_t x, std::int32_t y);
// Returns the place of the mouse pointer, measured from the corner of the mascot's window.
core::Result<Place> pet_global_cursor(Shell& shell);
core::Result<void> pet_set_clickable(Shell& shell, bool enabled);
// Makes the mascot take clicks only where it is drawn: in these boxes of [left, top, width,
// height], in logical pixels.
core::Result<void> pet_set_outline(Shell& shell,
                                   const std::vector<std::vector<std::int32_t>>& boxes);

core::Result<void> pet_open_menu(Shell& shell);
void pet_close_menu(Shell& shell);

core::Result<void> focus_main_window(Shell& shell);
void open_settings_tab(Shell& shell, const std::string& tab);

}  // namespace ravo::windowing
