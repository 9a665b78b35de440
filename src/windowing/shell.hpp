// What the program's operations can do with windows.
//
// Operations never use a window toolkit directly. The desktop program implements this class with
// GTK. Tests use a RecordingShell, and a program without windows uses a plain Shell. Any thread may
// call it. Places and sizes are physical pixels unless a comment says otherwise.
#pragma once

#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"
#include "windowing/placement.hpp"

namespace ravo::windowing {

enum class Window { Main, Overlay, PetMenu };

class Shell {
public:
    virtual ~Shell() = default;

    // Sends an event to all pages of the program, also to the page that has called.
    virtual void emit(std::string_view /*event*/, json::value /*payload*/ = nullptr) {}

    virtual bool is_open(Window) { return false; }
    virtual core::Result<Frame> frame(Window) { return no_windows(); }
    virtual core::Result<Monitors> monitors() { return no_windows(); }
    virtual core::Result<Point> pointer() { return no_windows(); }

    // `width` and `height` are logical pixels.
    virtual core::Result<void> open(Window, double /*width*/, double /*height*/, Point) {
        return no_windows();
    }
    virtual core::Result<void> resize(Window, double /*width*/, double /*height*/) {
        return no_windows();
    }
    virtual core::Result<void> move(Window, Point) { return no_windows(); }
    // Chooses whether the window gets clicks. Otherwise they go to the window behind it.
    virtual core::Result<void> take_clicks(Window, bool) { return no_windows(); }
    // Limits clicks to these parts of the window, in logical pixels from its corner. Clicks
    // elsewhere go to the window behind it.
    virtual core::Result<void> take_clicks_in(Window, std::vector<Frame>) { return no_windows(); }
    // Lets the window follow the mouse pointer until the button is released.
    virtual core::Result<void> start_drag(Window) { return no_windows(); }
    virtual core::Result<void> close(Window) { return no_windows(); }

    // Shows a window in front, even if it was hidden, minimised or behind others.
    virtual void activate_window(Window) {}

    // Ends the program after its usual clean-up.
    virtual void request_quit() {}

protected:
    static core::Error no_windows() { return {"此程序没有窗口"}; }
};

}  // namespace ravo::windowing
