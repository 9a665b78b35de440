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
    // Sizes and places are as in windowing/shell.hpp. Only the main window has a frame. The other
    // windows are transparent if the screen allows it, and stay above all others. A page opens much
    // faster when it shares the process of `beside`.
    PageWindow(WebKitWebContext* pages, windowing::Window kind, const commands::Context& context,
               const PageWindow* beside = nullptr);
    ~PageWindow();
    PageWindow(const PageWindow&) = delete;

    GtkWindow* window() const { return GTK_WINDOW(window_); }
    WebKitWebView* view() const { return view_; }

    windowing::Frame frame() const;
    // Also true while the window is minimised.
    bool is_hidden() const;
    // Goes behind all windows while it would cover `other` and the user works there. Otherwise
    // stays above all windows.
    void make_way_for(const PageWindow& other);
    int scale() const { return gtk_widget_get_scale_factor(window_); }
    void resize(double width, double height);
    void move(windowing::Point at);
    void take_clicks(bool taken);
    // Takes clicks only in these places, which are in logical pixels.
    void take_clicks_in(const std::vector<windowing::Frame>& places);
    // Returns false when no mouse button is pressed on the page. The page gets an event when the
    // window is dropped.
    bool start_drag();
    bool is_dragged() const { return watch_ && watch_->expects_drop(); }
    void activate();
    void hide();

private:
    // The page's process can crash, or the system can end it when memory is short.
    void open_page_again();

    GtkWidget* window_;
    WebKitWebView* view_;
    bool framed_;
    std::string address_;
    guint opening_again_ = 0;
    // The mouse button that is pressed now. A drag needs these values.
    struct Press {
        guint button = 0;
        int x = 0, y = 0;
        guint32 time = 0;
    } press_;
    std::optional<windowing::Point> hidden_at_;  // in logical pixels
    std::optional<PointerWatch> watch_;          // only for the mascot's window
};

}  // namespace ravo::desktop
