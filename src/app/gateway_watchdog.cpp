#include "app/gateway_watchdog.hpp"

#include "app/gateway_control.hpp"
#include "core/log.hpp"

namespace ravo::app {
namespace {

namespace log = core::log;

net::Task<void> recover(AppRuntime& runtime) {
    const settings::AppConfig config = co_await runtime.config_with_listen_port();
    const bool answers = co_await runtime.is_reachable_at(config);
    if (answers || !runtime.gateway_wanted) co_return;
    log::warning("gateway watchdog: unreachable, attempting recovery");
    const auto running = co_await ensure_gateway_running(runtime);
    if (running)
        log::info("gateway watchdog: recovery succeeded");
    else
        log::warning("gateway watchdog recovery failed", {{"error", running.error().message}});
}

}  // namespace

net::Task<void> watch_gateway(AppRuntime& runtime, net::Sleep sleep) {
    for (;;) {
        co_await sleep(std::chrono::seconds(20));
        if (runtime.gateway_wanted && runtime.config_store->config()->gateway_watchdog_enabled)
            co_await recover(runtime);
    }
}

}  // namespace ravo::app
