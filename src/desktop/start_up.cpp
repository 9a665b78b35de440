#include "desktop/start_up.hpp"

#include "app/gateway_watchdog.hpp"
#include "app/idle_probes.hpp"
#include "app/program_settings.hpp"
#include "app/skills.hpp"
#include "app/start_up.hpp"
#include "core/log.hpp"
#include "skills/repo_sync.hpp"
#include "windowing/overlay.hpp"

namespace ravo::desktop {
namespace {

using commands::Context;
namespace log = core::log;

void start_console(app::AppRuntime& runtime) {
    const auto started = app::follow_console_settings(runtime);
    if (!started)
        log::warning("按配置启动 WebUI 失败，GUI 主流程不受影响",
                     {{"error", started.error().message}});
    else if (!started->empty())
        log::info("WebUI 已按配置启动，同网段可通过浏览器管理", {{"addr", *started}});
}

void restore_mascot(const Context& context) {
    const auto restored = windowing::restore_overlay(context.runtime, context.shell);
    if (!restored) log::warning("恢复流量悬浮窗失败", {{"error", restored.error().message}});
}

// Fetches the preferred skills, so that the store is not empty when the user opens it.
void warm_skills(const Context& context, const std::stop_token& ending) {
    skills::Store store = app::skill_store(context.runtime);
    store.stop = [&] { return ending.stop_requested(); };
    const auto warmed = skills::ensure_preferred_repo_cached(store);
    if (!warmed) {
        log::warning("preferred skill repo warm failed", {{"error", warmed.error().message}});
    } else if (warmed->warmed) {
        log::info("preferred skill repo warmed", {{"message", warmed->message}});
        context.shell.emit("ravo://skills-catalog-changed");
    }
}

net::Task<void> bring_back(Context context) {
    co_await app::maybe_autostart_gateway(context.runtime);
    co_await net::run_blocking([context] {
        start_console(context.runtime);
        restore_mascot(context);
        if (const auto corrected = app::correct_autostart(context.runtime); !corrected)
            log::warning("autostart entry not corrected", {{"error", corrected.error().chain()}});
    });
    context.shell.emit("ravo://status-changed");
    auto warm = [context](std::stop_token ending) { warm_skills(context, ending); };
    co_await context.runtime.threads().run(std::move(warm));
}

}  // namespace

void start_up(const Context& context) {
    net::Loops& loops = context.runtime.loops();
    loops.start([&runtime = context.runtime] { return app::watch_gateway(runtime); });
    loops.start([&runtime = context.runtime] { return app::probe_while_idle(runtime); });
    loops.start([context] { return bring_back(context); });
}

}  // namespace ravo::desktop
