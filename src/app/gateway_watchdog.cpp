#include "app/gateway_watchdog.hpp"

#include "app/gateway_control.hpp"
#include "core/log.hpp"
#include "gateway/health.hpp"

namespace ravo::app {
namespace {

namespace log = core::log;

// Another program may have given the gateway another address.
net::Task<void> follow_settings(AppRuntime& runtime) {
    gateway::Gateway* const own = runtime.own_gateway();
    if (!own || !own->is_running()) co_return;
    const std::string before = own->state.config()->listen_url();
    const auto moved = co_await net::run_blocking([own] { return own->follow_settings(); });
    if (!moved) log::warning("gateway not moved", {{"error", moved.error().chain()}});
    if (!moved || own->state.config()->listen_url() == before) co_return;
    const auto told = co_await runtime.sync_client_endpoints_to_listen_port();
    if (!told)
        log::warning("agents not told of the new address", {{"error", told.error().chain()}});
}

net::Task<void> recover(AppRuntime& runtime) {
    const settings::AppConfig config = co_await runtime.config_with_listen_port();
    const bool answers = co_await gateway::is_reachable(config.client_host(), config.port);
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
        co_await follow_settings(runtime);
        if (runtime.gateway_wanted && runtime.config_store->config()->gateway_watchdog_enabled)
            co_await recover(runtime);
    }
}

}  // namespace ravo::app
