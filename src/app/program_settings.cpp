#include "app/program_settings.hpp"

#include <fmt/format.h>

#include "core/log.hpp"
#include "platform/lan.hpp"
#include "platform/login_item.hpp"
#include "platform/opener.hpp"
#include "platform/processes.hpp"

namespace ravo::app {
namespace {

using core::Error, core::Result;
using settings::AppConfig;

template <class T>
Result<void> store(AppRuntime& runtime, T AppConfig::*setting, T value) {
    const auto saved =
        runtime.config_store->edit_config([&](AppConfig& config) { config.*setting = value; });
    if (!saved) return saved.error();
    return {};
}

// Starts or stops the console and returns its address. Programs without a console only store its
// settings.
Result<std::string> run_console(AppRuntime& runtime, bool enabled, std::uint16_t port) {
    if (!runtime.console) return std::string();
    if (enabled) return runtime.console->start(port);
    runtime.console->stop();
    return std::string();
}

}  // namespace

Result<void> set_close_to_tray(AppRuntime& runtime, bool enabled) {
    return store(runtime, &AppConfig::close_to_tray, enabled);
}

Result<void> set_quit_behavior(AppRuntime& runtime, settings::QuitBehavior behavior) {
    return store(runtime, &AppConfig::quit_behavior, behavior);
}

Result<void> set_autostart_gateway(AppRuntime& runtime, bool enabled) {
    return store(runtime, &AppConfig::autostart_gateway, enabled);
}

Result<void> set_autostart(AppRuntime& runtime, bool enabled) {
    const auto program = platform::running_program();
    if (!program) return program.error();
    const takeover::User user = runtime.user();
    if (auto set = platform::set_autostart(enabled, *program, user.home, user.environment); !set)
        return set;
    return store(runtime, &AppConfig::autostart, enabled);
}

Result<void> correct_autostart(AppRuntime& runtime) {
    if (!runtime.config_store->config()->autostart) return {};
    const auto program = platform::running_program();
    if (!program) return program.error();
    const takeover::User user = runtime.user();
    return platform::correct_autostart(*program, user.home, user.environment);
}

Result<void> open_config_dir(AppRuntime& runtime) {
    return platform::open_path(runtime.config_dir(), runtime.environment());
}

Result<std::string> follow_console_settings(AppRuntime& runtime) {
    const auto config = runtime.config_store->config();
    const std::uint16_t port = config->webui_port;
    return run_console(runtime, config->webui_enabled && port != 0, port);
}

WebUiSettingsView get_webui_settings(AppRuntime& runtime) {
    const auto config = runtime.config_store->config();
    WebUiSettingsView view{config->webui_enabled, config->webui_port, {}};
    if (!view.enabled) return view;
    std::vector<std::string> hosts = {"127.0.0.1"};
    if (config->allow_lan_access)
        for (auto& host : platform::lan_ipv4_addrs()) hosts.push_back(std::move(host));
    for (const auto& host : hosts)
        view.lan_addresses.push_back(fmt::format("http://{}:{}", host, view.port));
    return view;
}

Result<WebUiSettingsView> set_webui_settings(AppRuntime& runtime, WebUiSettingsInput input) {
    const auto before = runtime.config_store->config();
    if (input.port == 0) return Error{"WebUI 端口不能为 0"};
    if (input.port == before->port)
        return Error{fmt::format("WebUI 端口 {} 与网关端口冲突，请更换", input.port)};
    if (const auto running = run_console(runtime, input.enabled, input.port); !running)
        return Error{"WebUI 启动失败：" + running.error().message};
    else if (!running->empty())
        core::log::info("WebUI 已即时启用", {{"addr", *running}});
    const auto saved = runtime.config_store->edit_config([&](AppConfig& config) {
        config.webui_enabled = input.enabled;
        config.webui_port = input.port;
    });
    if (!saved) {
        (void)run_console(runtime, before->webui_enabled, before->webui_port);
        return saved.error();
    }
    return get_webui_settings(runtime);
}

net::Task<Result<AppConfig>> update_gateway_and_console(AppRuntime& runtime,
                                                        core::Changes<GatewaySettings> changes) {
    const bool was_shared = runtime.config_store->config()->allow_lan_access;
    const auto updated = co_await update_gateway_settings(runtime, std::move(changes));
    if (!updated || updated->allow_lan_access == was_shared) co_return updated;
    const auto moved =
        co_await net::run_blocking([&runtime] { return follow_console_settings(runtime); });
    if (!moved)
        core::log::warning("局域网开关切换后重启 WebUI 失败", {{"error", moved.error().chain()}});
    else if (!moved->empty())
        core::log::info("WebUI 已按新的局域网设置重启", {{"addr", *moved}});
    co_return updated;
}

}  // namespace ravo::app
