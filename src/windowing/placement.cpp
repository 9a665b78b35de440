#include "windowing/placement.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

namespace ravo::windowing {
namespace {

constexpr double kMargin = 16, kSnapWithin = 32, kMenuGap = 6;

std::int32_t scaled(double length, double scale) {
    constexpr double kMost = std::numeric_limits<std::int32_t>::max();
    return static_cast<std::int32_t>(std::clamp(length * scale, 0.0, kMost));
}

// Returns `lowest` when the scale is smaller or not a number.
double scale_at_least(double scale, double lowest) {
    return scale >= lowest ? scale : lowest;
}

double scale_of(const Monitor& monitor) {
    return scale_at_least(monitor.scale, 1);
}

std::int64_t right(const Frame& frame) {
    return std::int64_t(frame.at.x) + frame.size.width;
}
std::int64_t bottom(const Frame& frame) {
    return std::int64_t(frame.at.y) + frame.size.height;
}

const Monitor* primary(const Monitors& monitors) {
    const auto found = std::ranges::find(monitors, true, &Monitor::primary);
    return found == monitors.end() ? nullptr : &*found;
}

// Returns how far the middle of the frame is outside the monitor, or 0.
double distance(const Monitor& monitor, const Frame& frame) {
    const auto& [at, size] = monitor.area;
    const auto outside = [](double middle, double start, double length) {
        return std::max({start - middle, middle - (start + length - 1), 0.0});
    };
    return std::hypot(outside(frame.at.x + frame.size.width / 2, at.x, size.width),
                      outside(frame.at.y + frame.size.height / 2, at.y, size.height));
}

const Monitor* nearest_monitor(const Monitors& monitors, const Frame& frame) {
    const auto found = std::ranges::min_element(
        monitors, {}, [&](const Monitor& monitor) { return distance(monitor, frame); });
    return found == monitors.end() ? nullptr : &*found;
}

// Snaps one coordinate. All lengths are measured from the monitor's edge.
std::int32_t snapped_along(std::int32_t place, std::int32_t length, std::int32_t room,
                           double scale) {
    const std::int32_t gap = room - length - place;
    const std::int32_t near = scaled(kSnapWithin, scale), margin = scaled(kMargin, scale);
    if (place < near && place <= gap) return margin;
    if (gap < near) return room - length - margin;
    return place;
}

std::int32_t kept_within(std::int32_t wanted, std::int32_t start, std::int32_t room,
                         std::int32_t length, std::int32_t margin) {
    const std::int32_t lowest = start + margin;
    return std::clamp(wanted, lowest, std::max(start + room - length - margin, lowest));
}

bool is_inside(const Frame& inner, const Frame& outer) {
    return inner.at.x >= outer.at.x && inner.at.y >= outer.at.y && right(inner) <= right(outer) &&
           bottom(inner) <= bottom(outer);
}

Size size_at(double scale, const settings::OverlayConfig& settings) {
    return {scaled(settings.width, scale), scaled(settings.height, scale)};
}

}  // namespace

Point corner_place(const Monitors& monitors, const settings::OverlayConfig& settings) {
    const Monitor* monitor = primary(monitors);
    if (!monitor) return {16, 16};
    const auto& [at, size] = monitor->area;
    const Size overlay = size_at(scale_of(*monitor), settings);
    const std::int32_t margin = scaled(kMargin, scale_of(*monitor));
    return {at.x + std::max(size.width - overlay.width - margin, margin),
            at.y + std::max(size.height - overlay.height - margin, margin)};
}

std::optional<Point> chosen_place(const Monitors& monitors, const settings::OverlayConfig& settings,
                                  Visible least) {
    const Point stored{settings.x, settings.y};
    // Earlier versions also stored the corner.
    if (stored == kNotChosen || stored == corner_place(monitors, settings)) return std::nullopt;
    for (const Monitor& monitor : monitors) {
        const Frame overlay{stored, size_at(scale_of(monitor), settings)};
        if (least == Visible::Middle
                ? distance(monitor, overlay) == 0
                : stored.x >= 0 && stored.y >= 0 && is_inside(overlay, monitor.area))
            return stored;
    }
    return std::nullopt;
}

Point overlay_place(const Monitors& monitors, const settings::OverlayConfig& settings,
                    Visible least) {
    return chosen_place(monitors, settings, least).value_or(corner_place(monitors, settings));
}

Point dropped(const Monitors& monitors, const Frame& overlay, bool snaps) {
    const Monitor* monitor = nearest_monitor(monitors, overlay);
    if (!monitor || (!snaps && distance(*monitor, overlay) == 0)) return overlay.at;
    const auto& [at, size] = monitor->area;
    const double scale = scale_of(*monitor);
    return {at.x + snapped_along(overlay.at.x - at.x, overlay.size.width, size.width, scale),
            at.y + snapped_along(overlay.at.y - at.y, overlay.size.height, size.height, scale)};
}

Point roamed(const Monitors& monitors, const Frame& overlay, Point wanted) {
    const Monitor* monitor = nearest_monitor(monitors, overlay);
    if (!monitor) return overlay.at;
    const auto& [at, size] = monitor->area;
    const std::int32_t margin = scaled(kMargin, scale_of(*monitor));
    return {kept_within(wanted.x, at.x, size.width, overlay.size.width, margin),
            kept_within(wanted.y, at.y, size.height, overlay.size.height, margin)};
}

Point menu_place(const Monitors& monitors, const Frame& overlay) {
    const Monitor* monitor = nearest_monitor(monitors, overlay);
    const double scale = monitor ? scale_of(*monitor) : 1;
    const Size menu{scaled(kMenuSize.width, scale), scaled(kMenuSize.height, scale)};
    const std::int32_t gap = scaled(kMenuGap, scale);
    Point place{static_cast<std::int32_t>(right(overlay)) - menu.width,
                overlay.at.y - menu.height - gap};
    if (!monitor) return place;
    const Frame& area = monitor->area;
    place.x = std::min<std::int64_t>(std::max(place.x, area.at.x), right(area) - menu.width);
    if (place.y < area.at.y) {
        place.y = static_cast<std::int32_t>(bottom(overlay)) + gap;
        if (place.y + menu.height > bottom(area))
            place.y = std::max<std::int64_t>(bottom(area) - menu.height, area.at.y);
    }
    return place;
}

WindowSize allowed_size(WindowSize size) {
    const auto within = [](double value, double lowest, double highest) {
        return std::isfinite(value) ? std::clamp(value, lowest, highest) : lowest;
    };
    return {within(size.width, kSmallestWindow.width, kLargestWindow.width),
            within(size.height, kSmallestWindow.height, kLargestWindow.height)};
}

WindowSize size_on(const Monitor& monitor, WindowSize size) {
    constexpr double kPanel = 48;
    const double scale = scale_at_least(monitor.scale, 0.1);
    const double width = monitor.area.size.width / scale;
    const double height = monitor.area.size.height / scale - kPanel;
    size = allowed_size(size);
    if (width > 0) size.width = std::min(size.width, std::max(width, kSmallestWindow.width));
    if (height > 0) size.height = std::min(size.height, std::max(height, kSmallestWindow.height));
    return size;
}

}  // namespace ravo::windowing
