// The program's windows, for operations of any thread.
#pragma once

#include <map>
#include <memory>

#include "desktop/glib.hpp"
#include "desktop/page_window.hpp"

namespace ravo::desktop {

class GtkShell : public windowing::Shell {
public:
    // `quit` is what request_quit does. On the main thread, as the end.
    GtkShell(app::AppRuntime& runtime, std::function<void()> quit);

    void emit(std::string_view event, json::value payload = nullptr) override;
    bool is_open(windowing::Window window) override;
    core::Result<windowing::Frame> frame(windowing::Window window) override;
    core::Result<windowing::Monitors> monitors() override;
    core::Result<windowing::Point> pointer() override;
    core::Result<void> open(windowing::Window window, double width, double height,
                            windowing::Point at) override;
    core::Result<void> resize(windowing::Window window, double width, double height) override;
    core::Result<void> move(windowing::Window window, windowing::Point at) override;
    core::Result<void> take_clicks(windowing::Window window, bool taken) override;
    core::Result<void> take_clicks_in(windowing::Window window,
                                      std::vector<windowing::Frame> places) override;
    core::Result<void> start_drag(windowing::Window window) override;
    core::Result<void> close(windowing::Window window) override;
    void activate_window(windowing::Window window) override;
    void request_quit() override;

    // On the main thread alone. Null when it isn't open.
    PageWindow* find(windowing::Window window);
    PageWindow& create(windowing::Window window);

private:
    // Does something with a window that must be there.
    core::Result<void> change(windowing::Window window, std::function<void(PageWindow&)> work);

    const commands::Context context_;
    const std::function<void()> quit_;
    const Object<WebKitWebContext> pages_;
    std::map<windowing::Window, std::unique_ptr<PageWindow>> windows_;
};

}  // namespace ravo::desktop
