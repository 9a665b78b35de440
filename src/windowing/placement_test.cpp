#include "windowing/placement.hpp"

#include <gtest/gtest.h>

#include <limits>

using namespace ravo::windowing;

namespace {

const Monitor kDense{{{0, 0}, {2560, 1600}}, 2, true};
const Monitor kPlain{{{2560, 0}, {1920, 1080}}, 1, false};

ravo::settings::OverlayConfig overlay_at(std::int32_t x, std::int32_t y) {
    ravo::settings::OverlayConfig settings;
    settings.x = x;
    settings.y = y;
    return settings;
}

}  // namespace

TEST(Placement, TheMascotStandsWhereItStoodOrInTheCorner) {
    const struct {
        const char* name;
        Monitors monitors;
        Point stored, stands;
    } cases[] = {
        {"no place yet", {kPlain, kDense}, {-1, 40}, {2132, 1232}},
        {"still visible", {kDense, kPlain}, {2600, 10}, {2600, 10}},
        {"its monitor has gone", {kDense}, {2600, 10}, {2132, 1232}},
        {"partly outside", {kDense}, {2200, 10}, {2132, 1232}},
        {"no primary monitor", {kPlain}, {-1, -1}, {16, 16}},
        {"a tiny one", {{{{0, 0}, {100, 100}}, 0, true}}, {-1, -1}, {16, 16}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(overlay_place(c.monitors, overlay_at(c.stored.x, c.stored.y)), c.stands)
            << c.name;
}

TEST(Placement, AStoredCornerIsNoChoice) {
    EXPECT_FALSE(chosen_place({kDense}, overlay_at(2132, 1232), Visible::All));
}

TEST(Placement, DroppedItSnapsToAnEdgeAndStaysInSight) {
    const Monitors monitors{kDense, kPlain};
    const struct {
        const char* name;
        Point dropped;
        bool snaps;
        Point stands;
    } cases[] = {
        {"20 from the left edge", {2580, 500}, true, {2576, 500}},
        {"the same without snapping", {2580, 500}, false, {2580, 500}},
        {"40 from two edges", {2600, 40}, true, {2600, 40}},
        {"the lower right corner", {4480 - 210, 900}, true, {4266, 896}},
        {"mostly below the second monitor", {3000, 1000}, false, {3000, 896}},
        {"outside all monitors", {-5000, 0}, false, {32, 32}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dropped(monitors, {c.dropped, {198, 168}}, c.snaps), c.stands) << c.name;
}

TEST(Placement, RoamsOnItsOwnMonitor) {
    const Monitors monitors{kDense, kPlain};
    const Frame overlay{{3000, 500}, {198, 168}};
    EXPECT_EQ(roamed(monitors, overlay, {3100, 510}), (Point{3100, 510}));
    EXPECT_EQ(roamed(monitors, overlay, {-90000, 90000}), (Point{2576, 896}));
    EXPECT_EQ(roamed({}, overlay, {0, 0}), overlay.at);
}

TEST(Placement, TheMenuOpensOnTheScreen) {
    const Monitors monitors{kPlain};
    const struct {
        const char* name;
        Point overlay, menu;
    } cases[] = {
        {"above", {3000, 600}, {2990, 342}},
        {"below in the upper left corner", {2560, 0}, {2560, 174}},
        {"at the right edge", {4282, 600}, {4272, 342}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(menu_place(monitors, {c.overlay, {198, 168}}), c.menu) << c.name;
    EXPECT_EQ(menu_place({kDense}, {{1000, 1000}, {396, 336}}), (Point{980, 484}));
}

TEST(Placement, TheMainWindowFitsItsMonitor) {
    const double no_number = std::numeric_limits<double>::quiet_NaN();
    const Monitor large{{{0, 0}, {3840, 2160}}, 1, true};
    const struct {
        Monitor monitor;
        WindowSize saved, opens;
    } cases[] = {
        {large, {2000, 500}, {1200, 674}},
        {large, {no_number, no_number}, {960, 674}},
        {{{{0, 0}, {1440, 900}}, 2, true}, {1040, 730}, {960, 674}},
        {{{{0, 0}, {1920, 800}}, 1, true}, {1040, 960}, {1040, 752}},
    };
    for (const auto& c : cases) {
        const WindowSize size = size_on(c.monitor, c.saved);
        EXPECT_EQ(std::pair(size.width, size.height), std::pair(c.opens.width, c.opens.height));
    }
}
