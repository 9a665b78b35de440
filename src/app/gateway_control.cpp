#include "app/gateway_control.hpp"

#include <chrono>

#include "app/gateway_process.hpp"
#include "core/log.hpp"
#include "gateway/health.hpp"

namespace ravo::app {

using core::Result;
using namespace std::chrono_literals;

constexpr int kAttempts = 8;

net::Task<Result<void>> ensure_gateway_listening(AppRuntime& runtime) {
    const auto started = co_await net::run_blocking([&] { return runtime.gateway().start(); });
    if (!started) {
        core::log::warning("embedded gateway start failed, trying detached serve",
                           {{"error", started.error().chain()}});
    } else {
        const settings::AppConfig config = co_await runtime.config_with_listen_port();
        const bool answers =
            co_await gateway::wait_reachable(config.client_host(), config.port, kAttempts);
        if (answers) {
            co_await runtime.sync_client_endpoints_to_listen_port();
            co_return Result<void>();
        }
    }
    const auto spawned = co_await net::run_blocking(
        [&] { return spawn_detached(runtime.config_dir(), runtime.environment()); });
    if (!spawned) {
        core::log::warning("detached gateway spawn failed", {{"error", spawned.error().chain()}});
    } else {
        const bool answers = co_await wait_for_gateway(runtime, kAttempts);
        if (answers) co_return co_await runtime.sync_client_endpoints_to_listen_port();
    }
    co_return core::Error{
        "启动网关失败：端口可能被占用或系统拒绝监听。请检查配置端口、关闭占用程序，"
        "或改用 9878 等端口后点击「修复接管」"};
}

net::Task<Result<void>> ensure_gateway_for_takeover(AppRuntime& runtime, bool may_start) {
    const auto answering = co_await runtime.find_reachable_listen_port();
    if (answering) co_return Result<void>();
    if (!may_start)
        co_return core::Error{
            "gateway_not_running:本地网关未运行，请先启动网关或使用「启动网关并接管」"};
    co_return co_await ensure_gateway_listening(runtime);
}

net::Task<bool> wait_for_gateway(AppRuntime& runtime, int attempts) {
    for (int i = 0; i < attempts; ++i) {
        co_await net::sleep(500ms);
        const auto answering = co_await runtime.find_reachable_listen_port();
        if (answering) co_return true;
    }
    co_return false;
}

}  // namespace ravo::app
