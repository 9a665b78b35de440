// Tells the mascot's page where the pointer is while it is near, and when he is dropped.
//
// A look at the pointer costs next to nothing here. In the page it would wake two programs each
// time.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

namespace ravo::desktop {

class PointerWatch {
public:
    // Both must outlive it.
    PointerWatch(GtkWidget* window, WebKitWebView* page);
    ~PointerWatch();
    PointerWatch(const PointerWatch&) = delete;

    // The window follows the pointer from now on. The desktop doesn't say when that ends.
    void expect_drop();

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
