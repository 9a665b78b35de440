// Computes sizes and places of windows from the list of monitors.
//
// Places are physical pixels of the whole desktop, and the settings store them so. Sizes in the
// settings are logical pixels, so that the mascot looks equally large on every monitor.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "settings/overlay.hpp"

namespace ravo::windowing {

struct Point {
    std::int32_t x = 0, y = 0;
    bool operator==(const Point&) const = default;
};
struct Size {
    std::int32_t width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Frame {
    Point at;
    Size size;
    bool operator==(const Frame&) const = default;
};

struct Monitor {
    Frame area;
    double scale = 1;
    bool primary = false;
};
using Monitors = std::vector<Monitor>;

// The place in the settings until the user moves the mascot.
constexpr Point kNotChosen{-1, -1};
// How much of the mascot must be visible.
enum class Visible { All, Middle };
// Returns the lower right corner of the primary monitor, where the mascot stands until the user
// moves him.
Point corner_place(const Monitors& monitors, const settings::OverlayConfig& settings);
// Returns the place where the user has put the mascot. Returns nothing when that is the corner, or
// when he isn't visible there.
std::optional<Point> chosen_place(const Monitors& monitors, const settings::OverlayConfig& settings,
                                  Visible least);
// Returns the same place if there is one. Otherwise returns the corner.
Point overlay_place(const Monitors& monitors, const settings::OverlayConfig& settings,
                    Visible least = Visible::All);

// Returns the place after a drop. Near an edge, the mascot `snaps` to it. Outside all monitors, he
// always does, so that he stays in sight.
Point dropped(const Monitors& monitors, const Frame& overlay, bool snaps);
// Returns the nearest place to `wanted` on the mascot's monitor.
Point roamed(const Monitors& monitors, const Frame& overlay, Point wanted);

constexpr Size kMenuSize{208, 252};  // in logical pixels
// Returns a place above the mascot, or below it when there is no room above.
Point menu_place(const Monitors& monitors, const Frame& overlay);

// The size of the main window in logical pixels.
struct WindowSize {
    double width = 1040, height = 730;

    static constexpr std::string_view record_name = "WindowSize";
    static constexpr auto fields = core::Fields{
        core::required("width", &WindowSize::width),
        core::required("height", &WindowSize::height),
    };
};
constexpr WindowSize kSmallestWindow{960, 674}, kLargestWindow{1200, 960};

WindowSize allowed_size(WindowSize size);
// Returns the size for a window on this monitor. On a small monitor it may be smaller than
// kSmallestWindow.
WindowSize size_on(const Monitor& monitor, WindowSize size);

}  // namespace ravo::windowing
