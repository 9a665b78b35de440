// Settings of the mascot's window, and what to stop when the desktop program quits.
#pragma once

#include <optional>
#include <string>

#include "core/record.hpp"

namespace ravo::settings {

struct OverlayConfig {
    bool enabled = true;
    double opacity = 0.7;  // 0.1 to 1.0
    bool edit = false;     // true while the user moves the window or changes its size
    std::int32_t x = -1;   // negative: the program chooses a place
    std::int32_t y = -1;
    double width = 198.0;   // 120 to 800
    double height = 168.0;  // 40 to 420
    bool pet_interactive = true;
    bool pet_snap = true;
    std::uint32_t pet_sleep_after_secs = 300;
    std::uint32_t pet_bubble_ms = 4000;
    bool pet_gaze = true;
    bool pet_blink = true;
    bool pet_quiet = false;
    bool pet_always_interactive = true;
    bool pet_roam = true;
    bool pet_click_through = false;

    static constexpr std::string_view record_name = "OverlayConfig";
    static constexpr auto fields = core::Fields{
        core::defaulted("enabled", &OverlayConfig::enabled),
        core::defaulted("opacity", &OverlayConfig::opacity),
        core::defaulted("edit", &OverlayConfig::edit),
        core::defaulted("x", &OverlayConfig::x),
        core::defaulted("y", &OverlayConfig::y),
        core::defaulted("width", &OverlayConfig::width),
        core::defaulted("height", &OverlayConfig::height),
        core::defaulted("pet_interactive", &OverlayConfig::pet_interactive),
        core::defaulted("pet_snap", &OverlayConfig::pet_snap),
        core::defaulted("pet_sleep_after_secs", &OverlayConfig::pet_sleep_after_secs),
        core::defaulted("pet_bubble_ms", &OverlayConfig::pet_bubble_ms),
        core::defaulted("pet_gaze", &OverlayConfig::pet_gaze),
        core::defaulted("pet_blink", &OverlayConfig::pet_blink),
        core::defaulted("pet_quiet", &OverlayConfig::pet_quiet),
        core::defaulted("pet_always_interactive", &OverlayConfig::pet_always_interactive),
        core::defaulted("pet_roam", &OverlayConfig::pet_roam),
        core::defaulted("pet_click_through", &OverlayConfig::pet_click_through),
    };
};

// Returns what is wrong with the settings, or nothing when they are valid.
std::optional<std::string> validate_overlay_config(double opacity, double width, double height);

// Both enlarge a window that an earlier version made too small, and return whether they changed it.
// migrate_overlay_size enlarges all such windows. enlarge_cramped_overlay only enlarges a window
// that would cut something off.
bool migrate_overlay_size(OverlayConfig& settings);
bool enlarge_cramped_overlay(OverlayConfig& settings);

// Sent to pages with all settings of the mascot's window, each time they have changed.
inline constexpr std::string_view kOverlayChangedEvent = "ravo://overlay-config-changed";

enum class QuitBehavior { ExitOnly, StopGateway, StopAll };
constexpr auto spellings(QuitBehavior) {
    using Q = QuitBehavior;
    return std::array{core::Spelling{"exit_only", Q::ExitOnly},
                      core::Spelling{"stop_gateway", Q::StopGateway},
                      core::Spelling{"stop_all", Q::StopAll}};
}

}  // namespace ravo::settings
