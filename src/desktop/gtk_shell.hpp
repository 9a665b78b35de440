// The program's windows, for operations of any thread.
#pragma once

#include <map>
#include <memory>

#include "desktop/glib.hpp"
#include "desktop/page_window.hpp"

namespace ravo::desktop {

class GtkShell : public windows::Shell {
public:
    // `quit` is what request_quit does. On the main thread, as the end.
    GtkShell(app::AppRuntime& runtime, std::function<void()> quit);

    void emit(std::string_view event, json::value payload = nullptr) override;
    bool is_open(windows::Window window) override;
    core::Result<windows::Frame> frame(windows::Window window) override;
    core::Result<windows::Monitors> monitors() override;
    core::Result<windows::Point> pointer() override;
    core::Result<void> open(windows::Window window, double width, double height,
                            windows::Point at) override;
    core::Result<void> resize(windows::Window window, double width, double height) override;
    core::Result<void> move(windows::Window window, windows::Point at) override;
    core::Result<void> take_clicks(windows::Window window, bool taken) override;
    core::Result<void> start_drag(windows::Window window) override;
    core::Result<void> close(windows::Window window) override;
    void activate_window(windows::Window window) override;
    void request_quit() override;

    // On the main thread alone. Null when it isn't open.
    PageWindow* find(windows::Window window);
    PageWindow& create(windows::Window window);

private:
    // Does something with a window that must be there.
    core::Result<void> change(windows::Window window, std::function<void(PageWindow&)> work);

    const commands::Context context_;
    const std::function<void()> quit_;
    const Object<WebKitWebContext> pages_;
    std::map<windows::Window, std::unique_ptr<PageWindow>> windows_;
};

}  // namespace ravo::desktop
