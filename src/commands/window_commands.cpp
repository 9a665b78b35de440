#include "commands/table.hpp"
#include "windowing/overlay.hpp"

namespace ravo::commands {

std::span<const Command> window_commands() {
    static constexpr Command kCommands[] = {
        command<windowing::focus_main_window>("focus_main_window").on_main_thread(),
        command<windowing::open_settings_tab>("open_settings_tab", "tab").on_main_thread(),
        command<windowing::get_overlay_config>("get_overlay_config").window_only(),
        command<windowing::set_overlay_config>("set_overlay_config", "cfg").window_only(),
        command<windowing::patch_overlay_config>("patch_overlay_config", "patch").window_only(),
        command<windowing::overlay_start_drag>("overlay_start_drag").on_main_thread(),
        command<windowing::pet_finish_drag>("pet_finish_drag", "snap").window_only(),
        command<windowing::pet_roam_to>("pet_roam_to", "x", "y").on_main_thread(),
        command<windowing::pet_global_cursor>("pet_global_cursor").on_main_thread(),
        command<windowing::pet_set_clickable>("pet_set_clickable", "enabled").on_main_thread(),
        command<windowing::pet_set_outline>("pet_set_outline", "boxes").on_main_thread(),
        command<windowing::pet_open_menu>("pet_open_menu").on_main_thread(),
        command<windowing::pet_close_menu>("pet_close_menu").on_main_thread(),
    };
    return kCommands;
}

}  // namespace ravo::commands
