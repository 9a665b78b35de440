// Tells the mascot's page where the mouse pointer is while it is near, and when the mascot is
// dropped.
//
// Looking at the pointer is cheap in this program. If the page did it, each look would wake two
// programs.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

namespace ravo::desktop {

class PointerWatch {
public:
    // `window` and `page` must exist longer than this object.
    PointerWatch(GtkWidget* window, WebKitWebView* page);
    ~PointerWatch();
    PointerWatch(const PointerWatch&) = delete;

    // Call this when the user begins to drag the window. The desktop doesn't report the end of a
    // drag, so this object looks for it.
    void expect_drop();
    bool expects_drop() const { return dragged_; }

private:
    void look();
    void look_in(guint milliseconds);

    GtkWidget* window_;
    WebKitWebView* page_;
    guint timer_ = 0;
    int x_ = 0, y_ = 0;
    bool near_ = false;
    bool dragged_ = false;
};

}  // namespace ravo::desktop
