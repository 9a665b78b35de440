#include "desktop/tray.hpp"

#include "app/gateway_control.hpp"
#include "app/program_settings.hpp"
#include "app/takeovers.hpp"
#include "core/by_id.hpp"
#include "core/log.hpp"
#include "desktop/confirm.hpp"
#include "desktop/failure_dialog.hpp"
#include "desktop/glib.hpp"
#include "desktop/main_thread.hpp"
#include "desktop/tray_icon.hpp"

namespace ravo::desktop {
namespace {

using commands::Context, windowing::Window;
using core::Result;
using Work = net::Task<Result<void>> (*)(Context);

// What the menu shows about the program.
struct State {
    bool running = false;
    std::string provider;
    bool claude = false, codex = false;
};

net::Task<State> look(app::AppRuntime& runtime) {
    const auto clients = co_await app::clients_env_status_live(runtime);
    const auto config = runtime.config_store->config();
    const auto* provider = config->active_provider_id
                               ? core::find_by_id(config->providers, *config->active_provider_id)
                               : nullptr;
    co_return State{clients.gateway_reachable, provider ? provider->name : "未配置",
                    clients.claude.configured, clients.codex.configured};
}

std::string takeover_text(const State& state) {
    if (state.claude && state.codex) return "接管：Claude / Codex 已接管";
    if (state.claude) return "接管：Claude 已接管";
    return state.codex ? "接管：Codex 已接管" : "接管：未接管";
}

net::Task<Result<void>> start_gateway(Context context) {
    const auto started = co_await app::ensure_gateway_running(context.runtime);
    if (!started) co_return started.error();
    co_return Result<void>();
}
net::Task<Result<void>> stop_gateway(Context context) {
    co_await app::stop_own_gateways(context.runtime);
    co_return Result<void>();
}
net::Task<Result<void>> install_clients(Context context) {
    const auto up = co_await app::ensure_gateway_for_takeover(context.runtime, true);
    if (!up) co_return up;
    const auto installed = co_await app::install_clients_env(context.runtime, "claude");
    if (!installed) co_return installed.error();
    co_return Result<void>();
}
net::Task<Result<void>> uninstall_clients(Context context) {
    const auto removed = co_await app::uninstall_clients_env(context.runtime, "all");
    if (!removed) co_return removed.error();
    co_return Result<void>();
}
net::Task<Result<void>> open_config_dir(Context context) {
    auto open = [&runtime = context.runtime] { return app::open_config_dir(runtime); };
    co_return co_await net::run_blocking(std::move(open));
}
net::Task<Result<void>> nothing(Context) {
    co_return Result<void>();
}

void show_failure(const std::string& message) {
    GtkDialog* dialog = failure_dialog(message);
    g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
    gtk_window_present(GTK_WINDOW(dialog));
}

// Does the work in the background and then tells the pages to update.
void run(const Context& context, Work work) {
    context.runtime.loops().start([context, work]() -> net::Task<void> {
        const auto done = co_await work(context);
        context.shell.emit("ravo://status-changed");
        if (done) co_return;
        core::log::warning("tray action failed", {{"error", done.error().chain()}});
        on_main_thread([message = done.error().message] { show_failure(message); });
    });
}

class Menu {
public:
    explicit Menu(const Context& context) : context_(context), menu_(gtk_menu_new()) {}

    // Adds a line that can't be chosen. Shortens it, because names of models may be long.
    void line(const std::string& text) {
        GtkWidget* item = add(text);
        gtk_widget_set_sensitive(item, FALSE);
        auto* label = GTK_LABEL(gtk_bin_get_child(GTK_BIN(item)));
        gtk_label_set_ellipsize(label, PANGO_ELLIPSIZE_END);
        gtk_label_set_max_width_chars(label, 40);
    }
    void separator() {
        gtk_menu_shell_append(GTK_MENU_SHELL(menu_), gtk_separator_menu_item_new());
    }
    void entry(const char* text, std::function<void()> chosen, bool enabled = true) {
        GtkWidget* item = add(text);
        gtk_widget_set_sensitive(item, enabled);
        using Chosen = std::function<void()>;
        g_signal_connect_data(
            item, "activate",
            G_CALLBACK(+[](GtkMenuItem*, void* chosen) { (*static_cast<Chosen*>(chosen))(); }),
            new Chosen(std::move(chosen)),
            [](void* chosen, GClosure*) { delete static_cast<Chosen*>(chosen); }, GConnectFlags(0));
    }
    void entry(const char* text, Work work, bool enabled = true) {
        entry(text, std::function<void()>([context = context_, work] { run(context, work); }),
              enabled);
    }
    // Opens the menu, which is destroyed when it closes.
    void open(GtkStatusIcon* icon, guint button, guint32 time) {
        g_signal_connect(menu_, "selection-done", G_CALLBACK(gtk_widget_destroy), nullptr);
        gtk_widget_show_all(menu_);
        G_GNUC_BEGIN_IGNORE_DEPRECATIONS
        gtk_menu_popup(GTK_MENU(menu_), nullptr, nullptr, gtk_status_icon_position_menu, icon,
                       button, time);
        G_GNUC_END_IGNORE_DEPRECATIONS
    }

private:
    GtkWidget* add(const std::string& text) {
        GtkWidget* item = gtk_menu_item_new_with_label(text.c_str());
        gtk_menu_shell_append(GTK_MENU_SHELL(menu_), item);
        return item;
    }

    Context context_;
    GtkWidget* menu_;
};

void open_menu(const Context& context, const State& state, GtkStatusIcon* icon, guint button,
               guint32 time) {
    windowing::Shell& shell = context.shell;
    Menu menu(context);
    menu.line(state.running ? "服务：运行中" : "服务：已停止");
    menu.line("模型：" + state.provider);
    menu.line(takeover_text(state));
    menu.separator();
    menu.entry("打开主窗口", [&shell] { shell.activate_window(Window::Main); });
    menu.entry("启动网关", start_gateway, !state.running);
    const auto stop = [context] { run(context, stop_gateway); };
    menu.entry(
        "停止网关", [=] { act_when_confirmed(context, "停止", "停了以后，新的没人接。", stop); },
        state.running);
    menu.separator();
    menu.entry("开启 Claude/Codex 接管", install_clients);
    menu.entry("关闭 Claude/Codex 接管", uninstall_clients);
    menu.entry("打开配置目录", open_config_dir);
    menu.entry("刷新状态", nothing);
    menu.separator();
    const auto quit = [&shell] { shell.request_quit(); };
    menu.entry("退出", [=] { act_when_confirmed(context, "退出", kQuitBreaksThem, quit); });
    menu.open(icon, button, time);
}

}  // namespace

// The status icon is deprecated, but its successors don't say which mouse button was pressed.
G_GNUC_BEGIN_IGNORE_DEPRECATIONS

Tray::Tray(const Context& context) : context_(context) {
    const Object<GdkPixbuf> picture = tray_picture();
    icon_ = gtk_status_icon_new_from_pixbuf(picture.get());
    gtk_status_icon_set_tooltip_text(icon_, "RAVO");
    gtk_status_icon_set_title(icon_, "RAVO");
    g_signal_connect(icon_, "activate", G_CALLBACK(+[](GtkStatusIcon*, void* context) {
                         static_cast<Context*>(context)->shell.activate_window(Window::Main);
                     }),
                     &context_);
    g_signal_connect(icon_, "popup-menu",
                     G_CALLBACK(+[](GtkStatusIcon* icon, guint button, guint32 time, void* data) {
                         const Context context = *static_cast<Context*>(data);
                         context.runtime.loops().start([=]() -> net::Task<void> {
                             const State state = co_await look(context.runtime);
                             on_main_thread([=] { open_menu(context, state, icon, button, time); });
                         });
                     }),
                     &context_);
}

Tray::~Tray() {
    g_object_unref(icon_);
}

bool Tray::is_shown() const {
    return gtk_status_icon_is_embedded(icon_);
}

G_GNUC_END_IGNORE_DEPRECATIONS

}  // namespace ravo::desktop
