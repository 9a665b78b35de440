// What operations need of the program's windows.
//
// No operation sees a window toolkit: the desktop program puts GTK behind this, tests a shell that
// writes down what is asked of it, and a program without windows a plain Shell. Any thread may
// call. Places and sizes are physical pixels where nothing else is said.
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

    // Tells every page of the program, the calling one too.
    virtual void emit(std::string_view /*event*/, json::value /*payload*/ = nullptr) {}

    virtual bool is_open(Window) { return false; }
    virtual core::Result<Frame> frame(Window) { return no_windows(); }
    virtual core::Result<Monitors> monitors() { return no_windows(); }
    virtual core::Result<Point> pointer() { return no_windows(); }

    // `width` and `height` are logical.
    virtual core::Result<void> open(Window, double /*width*/, double /*height*/, Point) {
        return no_windows();
    }
    virtual core::Result<void> resize(Window, double /*width*/, double /*height*/) {
        return no_windows();
    }
    virtual core::Result<void> move(Window, Point) { return no_windows(); }
    // Clicks go to the window, or through it to what lies below.
    virtual core::Result<void> take_clicks(Window, bool) { return no_windows(); }
    // Only these places of the window take clicks. They are logical, and seen from its corner.
    virtual core::Result<void> take_clicks_in(Window, std::vector<Frame>) { return no_windows(); }
    // The window follows the pointer until its button is released.
    virtual core::Result<void> start_drag(Window) { return no_windows(); }
    virtual core::Result<void> close(Window) { return no_windows(); }

    // Brings a window to the front, also one that is hidden, minimised or behind others.
    virtual void activate_window(Window) {}

    // Ends the program in an orderly way.
    virtual void request_quit() {}

protected:
    static core::Error no_windows() { return {"此程序没有窗口"}; }
};

}  // namespace ravo::windowing
