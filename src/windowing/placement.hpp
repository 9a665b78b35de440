// Where windows stand: sizes and places, worked out from the list of monitors alone.
//
// Places are physical pixels of the desktop, as the settings store them; sizes in the settings are
// logical, so that the mascot is as large on a dense screen as on another.
#pragma once

#include <cstdint>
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

// A scale below `lowest`, or one that is no number, counts as `lowest`.
double scale_at_least(double scale, double lowest);

// Where the mascot stands: where the settings say or, when that is on no monitor, in the lower
// right corner of the primary one.
Point overlay_place(const Monitors& monitors, const settings::OverlayConfig& settings);
// Beside an edge that it was dropped near.
Point snapped(const Monitors& monitors, const Frame& overlay);
// As near to `wanted` as its monitor allows.
Point roamed(const Monitors& monitors, const Frame& overlay, Point wanted);

constexpr Size kMenuSize{208, 252};  // logical
// Above the mascot or, where there is no room, below.
Point menu_place(const Monitors& monitors, const Frame& overlay);

// The main window, in logical pixels.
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
// The same on the monitor that the window opens on. It may be smaller than the smallest window.
WindowSize size_on(const Monitor& monitor, WindowSize size);

}  // namespace ravo::windowing
