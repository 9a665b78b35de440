#include "desktop/program.hpp"

#include <fmt/format.h>
#include <glib-unix.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <thread>

#include "app/settings_follower.hpp"
#include "app/start_up.hpp"
#include "core/log.hpp"
#include "desktop/confirm.hpp"
#include "desktop/failure_dialog.hpp"
#include "desktop/gtk_shell.hpp"
#include "desktop/main_thread.hpp"
#include "desktop/start_up.hpp"
#include "desktop/tray.hpp"
#include "platform/logging.hpp"
#include "webui/console.hpp"
#include "windowing/overlay.hpp"
#include "windowing/single_instance.hpp"
#include "windowing/window_size.hpp"

#include <X11/Xlib.h>  // last, because it defines macros such as None

namespace ravo::desktop {
namespace {

using namespace std::chrono_literals;
using windowing::Window;
namespace log = core::log;

constexpr auto kCleanUpWithin = 3s, kEndWithin = 6s;

// Ends the program soon, even when a part of it hangs. For this it uses a detached thread, for
// which nothing waits.
void limit_end() {
    std::thread([] {
        std::this_thread::sleep_for(kEndWithin);
        log::warning("quit fallback: app.exit did not terminate within 6s, forcing exit");
        std::this_thread::sleep_for(100ms);  // so that the line above reaches the log
        std::_Exit(0);
    }).detach();
}

void end_main_loop() {
    limit_end();
    gtk_main_quit();
}

// The main window, with its size, closing to the tray, and quitting.
class Desktop {
public:
    explicit Desktop(app::AppRuntime& runtime)
        : runtime_(runtime),
          shell_(runtime, [this] { quit(); }),
          context_{runtime, shell_},
          tray_(context_),
          console_(std::make_unique<webui::Console>(context_)) {
        runtime.console = console_.get();
        following_ = app::keep_following_settings(runtime);
        PageWindow& window = shell_.create(Window::Main);
        GtkWindow* main = window.window();
        GdkGeometry limits{};
        limits.min_width = int(windowing::kSmallestWindow.width);
        limits.min_height = int(windowing::kSmallestWindow.height);
        limits.max_width = int(windowing::kLargestWindow.width);
        limits.max_height = int(windowing::kLargestWindow.height);
        gtk_window_set_geometry_hints(main, nullptr, &limits,
                                      GdkWindowHints(GDK_HINT_MIN_SIZE | GDK_HINT_MAX_SIZE));
        size_ = windowing::load_window_size(runtime.config_dir()).value_or(windowing::WindowSize());
        // A new window opens on the primary monitor if there is one.
        if (const auto monitors = shell_.monitors(); monitors && !monitors->empty())
            size_ = windowing::size_on(
                *std::ranges::max_element(*monitors, {}, &windowing::Monitor::primary), size_);
        gtk_window_set_default_size(main, int(size_.width), int(size_.height));
        g_signal_connect(main, "configure-event", G_CALLBACK(resized), this);
        g_signal_connect(main, "delete-event", G_CALLBACK(close_requested), this);
        window.activate();
    }

    commands::Context context() const { return context_; }
    bool is_quitting() const { return quitting_; }

    // Destroys everything that uses the runtime. Call it before the runtime is destroyed.
    void leave_runtime() {
        following_ = {};
        runtime_.console = nullptr;
        const auto ended = std::async(std::launch::async, [this] { console_.reset(); });
        if (ended.wait_for(2s) != std::future_status::ready)
            log::warning("WebUI stop timed out on exit; continuing process teardown");
    }

    // Cleans up for a limited time and then ends the main loop.
    void quit() {
        if (quitting_.exchange(true)) return;
        following_.request_stop();  // it must not change agents while they are given back
        g_timeout_add(
            std::chrono::milliseconds(kCleanUpWithin).count(),
            [](void*) -> gboolean {
                log::warning("quit cleanup timed out after 3s; exiting anyway");
                end_main_loop();
                return G_SOURCE_REMOVE;
            },
            nullptr);
        runtime_.loops().start([this]() -> net::Task<void> {
            const auto cleaned = co_await app::apply_quit_behavior(runtime_);
            if (!cleaned) log::warning("quit cleanup failed", {{"error", cleaned.error().chain()}});
            cleaned_.set_value();
            on_main_thread(end_main_loop);
        });
    }
    // Cleans up in the same way, but without the main loop.
    void quit_without_main_loop() {
        leave_main_thread();
        quit();
        cleaned_.get_future().wait_for(kCleanUpWithin);
        limit_end();
    }

private:
    // While the user drags an edge, the size changes many times. Only the last size is saved.
    static gboolean resized(GtkWidget* widget, GdkEventConfigure*, void* data) {
        auto& self = *static_cast<Desktop*>(data);
        int width = 0, height = 0;
        gtk_window_get_size(GTK_WINDOW(widget), &width, &height);
        const bool changed = width != int(self.size_.width) || height != int(self.size_.height);
        self.size_ = {double(width), double(height)};
        if (!changed || std::exchange(self.saving_, true)) return FALSE;
        g_timeout_add(
            350,
            [](void* data) -> gboolean {
                auto& self = *static_cast<Desktop*>(data);
                self.saving_ = false;
                self.runtime_.loops().start(
                    [size = self.size_, &runtime = self.runtime_]() -> net::Task<void> {
                        co_await net::run_blocking([size, &runtime] {
                            windowing::save_window_size(runtime.config_dir(), size);
                        });
                    });
                return G_SOURCE_REMOVE;
            },
            data);
        return FALSE;
    }

    static gboolean close_requested(GtkWidget*, GdkEvent*, void* data) {
        auto& self = *static_cast<Desktop*>(data);
        if (!self.runtime_.config_store->config()->close_to_tray) {
            act_when_confirmed(self.context_, "退出", kQuitBreaksThem, [&self] { self.quit(); });
        } else if (self.tray_.is_shown()) {
            self.shell_.emit("ravo://close-to-tray");
            self.shell_.find(Window::Main)->hide();
        } else {  // without a tray, the user could not find a hidden window
            gtk_window_iconify(self.shell_.find(Window::Main)->window());
        }
        return TRUE;
    }

    app::AppRuntime& runtime_;
    GtkShell shell_;
    commands::Context context_;
    Tray tray_;
    std::unique_ptr<webui::Console> console_;
    std::jthread following_;
    windowing::WindowSize size_;
    bool saving_ = false;
    std::atomic<bool> quitting_ = false;
    std::promise<void> cleaned_;
};

// Tests use other ports, to run several programs on one machine.
std::uint16_t instance_port(const core::Environment& environment) {
    const int port = std::atoi(environment.get("RAVO_INSTANCE_PORT").value_or("").c_str());
    return port > 0 && port < 65536 ? port : windowing::kInstancePort;
}

int fatal(std::string_view what, const core::Error& error) {
    fmt::print(stderr, "{}: {}\n", what, error.chain());
    if (gtk_init_check(nullptr, nullptr))
        gtk_dialog_run(failure_dialog("RAVO 打不开", error.chain()));
    return 1;
}

}  // namespace

int run_program(int argc, char** argv, const core::Environment& environment) {
    // Only X11 lets a program place its own windows.
    gdk_set_allowed_backends("x11");
    auto loaded =
        app::AppRuntime::load_runtime(environment, settings::UserFolders::find(environment));
    if (!loaded) return fatal("failed to initialize RAVO runtime", loaded.error());
    std::shared_ptr<app::AppRuntime> runtime = std::move(*loaded);
    const std::shared_ptr<settings::ConfigStore> config_store = runtime->config_store;
    const auto& paths = config_store->paths();
    auto sink = platform::init_logging(paths.log_file, environment);
    if (!sink) return fatal("failed to initialize logging", sink.error());
    const auto pruning = platform::keep_logs_pruned(
        paths.log_file, [config_store] { return config_store->config()->log_retention_days; });

    auto instance =
        std::make_unique<windowing::SingleInstance>(paths.config_dir, instance_port(environment));
    if (instance->outcome() == windowing::SingleInstance::Outcome::AlreadyRunning) {
        log::info("已有 RAVO 实例在运行，已请求其显示主窗口，本进程退出");
        return 0;
    }
    if (instance->outcome() == windowing::SingleInstance::Outcome::PortBusy)
        log::warning("单实例控制口被占用且无 RAVO 应答，跳过单实例保护继续启动");

    if (!gtk_init_check(&argc, &argv))
        return fatal("error while building RAVO", {"no X11 display"});
    enter_main_thread();
    Desktop desktop(*runtime);
    windowing::Shell& shell = desktop.context().shell;
    instance->serve([&] {
        if (!desktop.is_quitting()) shell.activate_window(Window::Main);
        return !desktop.is_quitting();
    });
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        g_unix_signal_add(
            signal,
            [](void* shell) -> gboolean {
                static_cast<windowing::Shell*>(shell)->request_quit();
                return G_SOURCE_CONTINUE;
            },
            &shell);
    const auto leave = [&] {
        leave_main_thread();
        core::FileLock::end_waits();
        desktop.leave_runtime();
        // Running work may still ask for windows, so the runtime is destroyed before them.
        runtime.reset();
        // A second start may be waiting for the end of this program. It continues now.
        instance.reset();
    };
    // When the user logs out, the display often ends before the program. Nothing may use GTK then,
    // so the program ends without destroying its windows.
    static const std::function<void()> end_without_display = [&] {
        if (runtime) {
            desktop.quit_without_main_loop();
            leave();
        }
        sink->reset();
        std::_Exit(0);
    };
    XSetIOErrorHandler([](Display*) {
        end_without_display();
        return 0;
    });

    start_up(desktop.context());
    gtk_main();
    leave();
    return 0;
}

}  // namespace ravo::desktop
