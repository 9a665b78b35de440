#include "desktop/pointer_watch.hpp"

#include <cmath>

#include "desktop/bridge.hpp"

namespace ravo::desktop {

PointerWatch::PointerWatch(GtkWidget* window, WebKitWebView* page) : window_(window), page_(page) {
    look_in(0);
}

PointerWatch::~PointerWatch() {
    g_source_remove(timer_);
}

void PointerWatch::expect_drop() {
    dragged_ = true;
    g_source_remove(timer_);
    look_in(50);
}

void PointerWatch::look_in(guint milliseconds) {
    const auto look = [](void* self) -> gboolean {
        static_cast<PointerWatch*>(self)->look();
        return G_SOURCE_REMOVE;
    };
    timer_ = g_timeout_add(milliseconds, look, this);
}

void PointerWatch::look() {
    constexpr double kNear = 400;
    constexpr guint kSoon = 80, kLater = 400;
    GdkWindow* window = gtk_widget_get_window(window_);
    GdkDevice* pointer =
        gdk_seat_get_pointer(gdk_display_get_default_seat(gtk_widget_get_display(window_)));
    if (!window || !pointer) return look_in(kLater);
    int x = 0, y = 0;
    GdkModifierType pressed{};
    gdk_window_get_device_position(window, pointer, &x, &y, &pressed);

    if (dragged_ && !(pressed & (GDK_BUTTON1_MASK | GDK_BUTTON2_MASK | GDK_BUTTON3_MASK))) {
        dragged_ = false;
        send_event(page_, "ravo://pet-dropped", nullptr);
    }
    const bool moved = x != x_ || y != y_, was_near = near_;
    x_ = x;
    y_ = y;
    near_ = std::hypot(x - gdk_window_get_width(window) / 2,
                       y - gdk_window_get_height(window) / 2) < kNear;
    // Also sends the first place outside, so that the page knows that the pointer has left.
    if (moved && (near_ || was_near)) send_event(page_, "ravo://pet-pointer", json::array{x, y});
    look_in(dragged_ || (moved && near_) ? kSoon : kLater);
}

}  // namespace ravo::desktop
