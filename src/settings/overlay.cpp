#include "settings/overlay.hpp"

#include <cmath>

namespace ravo::settings {
namespace {

bool same(double a, double b) {
    return std::abs(a - b) < 0.01;
}

}  // namespace

std::optional<std::string> validate_overlay_config(double opacity, double width, double height) {
    // These conditions also reject NaN, which fails every comparison.
    if (!(opacity >= 0.1 && opacity <= 1.0)) return "立绘不透明度需在 0.1~1.0 之间";
    if (!(width >= 120 && width <= 800 && height >= 40 && height <= 420))
        return "悬浮窗尺寸超出合理范围";
    return std::nullopt;
}

bool migrate_overlay_size(OverlayConfig& settings) {
    bool changed = false;
    for (const auto& [old_width, width] : {std::pair{120, 160}, {148, 198}, {180, 240}}) {
        if (!same(settings.width, old_width)) continue;
        settings.width = width;
        changed = true;
        break;
    }
    return enlarge_cramped_overlay(settings) || changed;
}

bool enlarge_cramped_overlay(OverlayConfig& settings) {
    if (settings.height > 120 && !(same(settings.width, 200) && same(settings.height, 160)))
        return false;
    settings.width = 198;
    settings.height = 168;
    if (settings.x < 0 || settings.y < 0) settings.x = settings.y = -1;
    return true;
}

}  // namespace ravo::settings
