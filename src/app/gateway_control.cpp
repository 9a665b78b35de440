#include "app/gateway_control.hpp"

#include <chrono>
#include <thread>

#include "app/gateway_process.hpp"
#include "core/log.hpp"
#include "gateway/health.hpp"

namespace ravo::app {

using core::Result;
using namespace std::chrono_literals;

constexpr int kAttempts = 8;

Result<void> ensure_gateway_listening(AppRuntime& runtime) {
    if (auto started = runtime.gateway().start(); !started) {
        core::log::warning("embedded gateway start failed, trying detached serve",
                           {{"error", started.error().chain()}});
    } else if (runtime.loops().run<bool>([config = runtime.config_with_listen_port()] {
                   return gateway::wait_reachable(config.client_host(), config.port, kAttempts);
               })) {
        (void)runtime.sync_client_endpoints_to_listen_port();
        return {};
    }
    if (auto spawned = spawn_detached(runtime.config_dir(), runtime.environment()); !spawned)
        core::log::warning("detached gateway spawn failed", {{"error", spawned.error().chain()}});
    else if (wait_for_gateway(runtime, kAttempts))
        return runtime.sync_client_endpoints_to_listen_port();
    return core::Error{
        "启动网关失败：端口可能被占用或系统拒绝监听。请检查配置端口、关闭占用程序，"
        "或改用 9878 等端口后点击「修复接管」"};
}

Result<void> ensure_gateway_for_takeover(AppRuntime& runtime, bool may_start) {
    if (runtime.find_reachable_listen_port()) return {};
    if (!may_start)
        return core::Error{
            "gateway_not_running:本地网关未运行，请先启动网关或使用「启动网关并接管」"};
    return ensure_gateway_listening(runtime);
}

bool wait_for_gateway(AppRuntime& runtime, int attempts) {
    for (int i = 0; i < attempts; ++i) {
        std::this_thread::sleep_for(500ms);
        if (runtime.find_reachable_listen_port()) return true;
    }
    return false;
}

}  // namespace ravo::app
