#include "commands/table.hpp"
#include "windows/overlay.hpp"

namespace ravo::commands {

std::span<const Command> window_commands() {
    static constexpr Command kCommands[] = {
        command<windows::focus_main_window>("focus_main_window").on_main_thread(),
        command<windows::open_settings_tab>("open_settings_tab", "tab").on_main_thread(),
        command<windows::get_overlay_config>("get_overlay_config").window_only(),
        command<windows::set_overlay_config>("set_overlay_config", "cfg").window_only(),
        command<windows::patch_overlay_config>("patch_overlay_config", "patch").window_only(),
        command<windows::overlay_start_drag>("overlay_start_drag").on_main_thread(),
        command<windows::pet_finish_drag>("pet_finish_drag", "snap").window_only(),
        command<windows::pet_roam_to>("pet_roam_to", "x", "y").on_main_thread(),
        command<windows::pet_global_cursor>("pet_global_cursor").on_main_thread(),
        command<windows::pet_set_clickable>("pet_set_clickable", "enabled").on_main_thread(),
        command<windows::pet_open_menu>("pet_open_menu").on_main_thread(),
        command<windows::pet_close_menu>("pet_close_menu").on_main_thread(),
    };
    return kCommands;
}

}  // namespace ravo::commands
