// A Shell for tests without a display. It remembers where windows are, and records all events.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "windowing/shell.hpp"

namespace ravo::windowing {

class RecordingShell : public Shell {
public:
    void emit(std::string_view event, json::value payload) override {
        events.push_back(std::string(event) + " " + core::write_compact(payload));
    }
    bool is_open(Window window) override { return open_windows.contains(window); }
    core::Result<Frame> frame(Window window) override { return open_windows.at(window); }
    core::Result<Monitors> monitors() override { return screens; }
    core::Result<Point> pointer() override { return pointer_at; }
    core::Result<void> open(Window window, double width, double height, Point at) override {
        open_windows[window] = {at, physical(width, height)};
        return {};
    }
    core::Result<void> resize(Window window, double width, double height) override {
        open_windows.at(window).size = physical(width, height);
        return {};
    }
    core::Result<void> move(Window window, Point at) override {
        open_windows.at(window).at = at;
        return {};
    }
    core::Result<void> take_clicks(Window window, bool taken) override {
        clickable[window] = taken;
        return {};
    }
    core::Result<void> take_clicks_in(Window window, std::vector<Frame> places) override {
        outlines[window] = std::move(places);
        return {};
    }
    core::Result<void> start_drag(Window) override { return {}; }
    core::Result<void> close(Window window) override {
        open_windows.erase(window);
        return {};
    }
    void activate_window(Window window) override { front = window; }
    void request_quit() override { quitting = true; }

    Monitors screens{{{{0, 0}, {1920, 1080}}, 1, true}};
    Point pointer_at;
    std::map<Window, Frame> open_windows{{Window::Main, {{100, 100}, {1040, 730}}}};
    std::map<Window, bool> clickable;
    std::map<Window, std::vector<Frame>> outlines;
    std::optional<Window> front;
    bool quitting = false;
    std::vector<std::string> events;

private:
    Size physical(double width, double height) const {
        const double scale = screens.empty() ? 1 : screens[0].scale;
        return {static_cast<std::int32_t>(width * scale),
                static_cast<std::int32_t>(height * scale)};
    }
};

}  // namespace ravo::windowing
