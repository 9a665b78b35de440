// A window that shows one page.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <optional>

#include "commands/command.hpp"
#include "desktop/pointer_watch.hpp"
#include "windowing/shell.hpp"

namespace ravo::desktop {

class PageWindow {
public:
    // Sizes and places as in windowing/shell.hpp. Only the main window has a frame; the others are
    // as transparent as the screen allows, and stay above. A page that joins `beside` in its
    // process is there much sooner.
    PageWindow(WebKitWebContext* pages, windowing::Window kind, const commands::Context& context,
               const PageWindow* beside = nullptr);
    ~PageWindow();
    PageWindow(const PageWindow&) = delete;

    GtkWindow* window() const { return GTK_WINDOW(window_); }
    WebKitWebView* view() const { return view_; }

    windowing::Frame frame() const;
    int scale() const { return gtk_widget_get_scale_factor(window_); }
    void resize(double width, double height);
    void move(windowing::Point at);
    void take_clicks(bool taken);
    // In these places alone, which are logical pixels.
    void take_clicks_in(const std::vector<windowing::Frame>& places);
    // False when no button is pressed on the page. The page is told when the window is dropped.
    bool start_drag();
    void activate();
    void hide();

private:
    // The page's process can end by itself, or by the system when memory is short.
    void open_page_again();

    GtkWidget* window_;
    WebKitWebView* view_;
    bool framed_;
    std::string address_;
    guint opening_again_ = 0;
    // Of the button that is pressed: a drag begins with it.
    struct Press {
        guint button = 0;
        int x = 0, y = 0;
        guint32 time = 0;
    } press_;
    std::optional<PointerWatch> watch_;  // of the mascot
};

}  // namespace ravo::desktop
