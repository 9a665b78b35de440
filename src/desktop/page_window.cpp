#include "desktop/page_window.hpp"

#include <cmath>

#include "core/log.hpp"
#include "desktop/bridge.hpp"
#include "desktop/glib.hpp"
#include "desktop/pages.hpp"
#include "platform/opener.hpp"

namespace ravo::desktop {
namespace {

struct Look {
    const char* page;
    const char* title;
};

Look look_of(windowing::Window kind) {
    switch (kind) {
        case windowing::Window::Main:
            return {"index.html", "RAVO"};
        case windowing::Window::Overlay:
            return {"overlay.html", "RAVO 小ra"};
        case windowing::Window::PetMenu:
            break;
    }
    return {"menu.html", "小ra"};
}

// Opens foreign addresses in the user's browser. They must never open in our windows, which may
// call commands.
gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                void* runtime) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
    WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
        WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const std::string address =
        webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && is_own_page(address.c_str()))
        return FALSE;
    webkit_policy_decision_ignore(decision);
    if (address.starts_with("https://") || address.starts_with("http://")) {
        auto& app = *static_cast<app::AppRuntime*>(runtime);
        app.loops().start([address, environment = app.environment()]() -> net::Task<void> {
            auto open = [address, environment] { (void)platform::open_path(address, environment); };
            co_await net::run_blocking(std::move(open));
        });
    }
    return TRUE;
}

// Shows the browser's menu only for texts, to copy and paste. Its other entries, such as reload,
// make no sense here.
gboolean hide_menu(WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* hit, void*) {
    return !webkit_hit_test_result_context_is_editable(hit) &&
           !webkit_hit_test_result_context_is_selection(hit);
}

void make_transparent(GtkWidget* window, WebKitWebView* view) {
    GdkScreen* screen = gtk_widget_get_screen(window);
    GdkVisual* visual = gdk_screen_get_rgba_visual(screen);
    if (!visual || !gdk_screen_is_composited(screen)) return;
    gtk_widget_set_visual(window, visual);
    gtk_widget_set_app_paintable(window, TRUE);
    const GdkRGBA clear{0, 0, 0, 0};
    webkit_web_view_set_background_color(view, &clear);
    // Pages have a background colour. It would be visible until the page knows that it belongs to a
    // transparent window.
    WebKitUserStyleSheet* style = webkit_user_style_sheet_new(
        "html, body { background: none !important }", WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
        WEBKIT_USER_STYLE_LEVEL_USER, nullptr, nullptr);
    webkit_user_content_manager_add_style_sheet(webkit_web_view_get_user_content_manager(view),
                                                style);
    webkit_user_style_sheet_unref(style);
}

// Gives the empty page the colour of the window. White would flash on a dark desktop.
void keep_colour(GtkWidget* window, WebKitWebView* view) {
    GdkRGBA colour;
    if (gtk_style_context_lookup_color(gtk_widget_get_style_context(window), "theme_bg_color",
                                       &colour))
        webkit_web_view_set_background_color(view, &colour);
}

}  // namespace

PageWindow::PageWindow(WebKitWebContext* pages, windowing::Window kind,
                       const commands::Context& context, const PageWindow* beside)
    : window_(gtk_window_new(GTK_WINDOW_TOPLEVEL)), framed_(kind == windowing::Window::Main) {
    WebKitUserContentManager* manager = webkit_user_content_manager_new();
    view_ = WEBKIT_WEB_VIEW(
        g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", beside ? nullptr : pages, "related-view",
                     beside ? beside->view() : nullptr, "user-content-manager", manager, nullptr));
    add_bridge(manager, view_, context);
    g_object_unref(manager);
    // Pages copy a new key when it is ready, which is some time after the user's click.
    webkit_settings_set_javascript_can_access_clipboard(webkit_web_view_get_settings(view_), TRUE);

    const Look look = look_of(kind);
    gtk_window_set_title(window(), look.title);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
    if (!framed_) {
        gtk_window_set_decorated(window(), FALSE);
        gtk_window_set_skip_taskbar_hint(window(), TRUE);
        gtk_window_set_skip_pager_hint(window(), TRUE);
        // They are no utility windows, because these can't go behind the main window.
        gtk_window_set_keep_above(window(), TRUE);
        // Without a frame, only the program can move the window.
        gtk_window_set_gravity(window(), GDK_GRAVITY_STATIC);
        make_transparent(window_, view_);
    } else {
        keep_colour(window_, view_);
    }
    if (kind == windowing::Window::Overlay) {
        gtk_window_set_accept_focus(window(), FALSE);
        gtk_window_stick(window());
        watch_.emplace(window_, view_);
    }

    g_signal_connect(view_, "decide-policy", G_CALLBACK(decide), &context.runtime);
    g_signal_connect(view_, "context-menu", G_CALLBACK(hide_menu), nullptr);
    const auto pressed = [](GtkWidget*, GdkEventButton* event, Press* press) -> gboolean {
        *press = {event->button, int(std::lround(event->x_root)), int(std::lround(event->y_root)),
                  event->time};
        return FALSE;
    };
    const auto released = [](GtkWidget*, GdkEventButton*, Press* press) -> gboolean {
        press->button = 0;
        return FALSE;
    };
    g_signal_connect(view_, "button-press-event", G_CALLBACK(+pressed), &press_);
    g_signal_connect(view_, "button-release-event", G_CALLBACK(+released), &press_);
    address_ = page_address(look.page);
    const auto ended = [](WebKitWebView*, WebKitWebProcessTerminationReason, PageWindow* self) {
        self->open_page_again();
    };
    g_signal_connect(view_, "web-process-terminated", G_CALLBACK(+ended), this);
    webkit_web_view_load_uri(view_, address_.c_str());
}

// Waits a second first. A page that fails again and again would keep the machine busy.
void PageWindow::open_page_again() {
    core::log::warning("page ended, opening it again", {{"page", address_}});
    if (opening_again_ != 0) return;
    const auto open = [](void* data) -> gboolean {
        auto& self = *static_cast<PageWindow*>(data);
        self.opening_again_ = 0;
        webkit_web_view_load_uri(self.view_, self.address_.c_str());
        return G_SOURCE_REMOVE;
    };
    opening_again_ = g_timeout_add_seconds(1, open, this);
}

PageWindow::~PageWindow() {
    if (opening_again_ != 0) g_source_remove(opening_again_);
    watch_.reset();
    gtk_widget_destroy(window_);
}

windowing::Frame PageWindow::frame() const {
    int x = 0, y = 0, width = 0, height = 0;
    gtk_window_get_position(window(), &x, &y);
    gtk_window_get_size(window(), &width, &height);
    const int factor = scale();
    return {{x * factor, y * factor}, {width * factor, height * factor}};
}

bool PageWindow::is_hidden() const {
    GdkWindow* window = gtk_widget_get_window(window_);
    return !window ||
           gdk_window_get_state(window) & (GDK_WINDOW_STATE_ICONIFIED | GDK_WINDOW_STATE_WITHDRAWN);
}

void PageWindow::make_way_for(const PageWindow& other) {
    GdkWindow *own = gtk_widget_get_window(window_), *front = gtk_widget_get_window(other.window_);
    if (!own || !front) return;
    GdkRectangle place, covered;
    gdk_window_get_frame_extents(own, &place);
    gdk_window_get_frame_extents(front, &covered);
    // The mascot is drawn in the middle.
    place.x += place.width / 6;
    place.width -= place.width / 3;
    if (gtk_window_is_active(other.window()) && gdk_rectangle_intersect(&place, &covered, nullptr))
        gtk_window_set_keep_below(window(), TRUE);
    else
        gtk_window_set_keep_above(window(), TRUE);
}

void PageWindow::resize(double width, double height) {
    const int w = static_cast<int>(std::lround(width)), h = static_cast<int>(std::lround(height));
    if (!framed_) {  // only the program may change its size
        GdkGeometry only{};
        only.min_width = only.max_width = w;
        only.min_height = only.max_height = h;
        gtk_window_set_geometry_hints(window(), nullptr, &only,
                                      GdkWindowHints(GDK_HINT_MIN_SIZE | GDK_HINT_MAX_SIZE));
    }
    gtk_window_resize(window(), w, h);
}

void PageWindow::move(windowing::Point at) {
    gtk_window_move(window(), at.x / scale(), at.y / scale());
}

void PageWindow::take_clicks(bool taken) {
    if (taken)
        gtk_widget_input_shape_combine_region(window_, nullptr);
    else
        take_clicks_in({});
}

void PageWindow::take_clicks_in(const std::vector<windowing::Frame>& places) {
    cairo_region_t* region = cairo_region_create();
    for (const auto& [at, size] : places) {
        const cairo_rectangle_int_t place{at.x, at.y, size.width, size.height};
        cairo_region_union_rectangle(region, &place);
    }
    gtk_widget_input_shape_combine_region(window_, region);
    cairo_region_destroy(region);
}

bool PageWindow::start_drag() {
    if (press_.button == 0) return false;
    gtk_window_set_keep_above(window(), TRUE);  // the mascot may be behind the main window
    gtk_window_begin_move_drag(window(), static_cast<int>(press_.button), press_.x, press_.y,
                               press_.time);
    press_.button = 0;
    if (watch_) watch_->expect_drop();
    return true;
}

void PageWindow::activate() {
    gtk_window_deiconify(window());
    if (framed_) gtk_window_set_skip_taskbar_hint(window(), FALSE);
    // Otherwise the desktop would choose a new place.
    if (hidden_at_) gtk_window_move(window(), hidden_at_->x, hidden_at_->y);
    hidden_at_.reset();
    gtk_widget_show_all(window_);
    gtk_window_present(window());
}

void PageWindow::hide() {
    auto& [x, y] = hidden_at_.emplace();
    gtk_window_get_position(window(), &x, &y);
    gtk_widget_hide(window_);
    gtk_window_set_skip_taskbar_hint(window(), TRUE);
}

}  // namespace ravo::desktop
