#include "app/settings_follower.hpp"

#include <condition_variable>
#include <mutex>

#include "app/program_settings.hpp"
#include "core/log.hpp"
#include "gateway/gateway.hpp"

namespace ravo::app {
namespace {

// Moves the gateway and the console. Returns whether both are where they should be.
bool move_listeners(AppRuntime& runtime) {
    core::Result<void> gateway;
    if (auto* const own = runtime.own_gateway()) gateway = own->follow_settings();
    if (!gateway)
        core::log::warning("restart gateway after bind settings change failed",
                           {{"error", gateway.error().chain()}});
    const auto console = follow_console_settings(runtime);
    if (!console)
        core::log::warning("console can't follow the settings",
                           {{"error", console.error().chain()}});
    return gateway && console;
}

}  // namespace

std::jthread keep_following_settings(AppRuntime& runtime, std::chrono::milliseconds every) {
    // The program has opened its listeners with these settings.
    settings::ConfigSnapshot obeyed = runtime.config_store->config();
    return std::jthread([&runtime, every, obeyed](const std::stop_token& ended) mutable {
        std::mutex mutex;
        std::condition_variable_any wake;
        std::unique_lock lock(mutex);
        auto due = core::SteadyTime::min();
        std::string known;  // the address that agents got last
        bool moved = true, told = false;
        do {
            const auto config = runtime.config_store->config();
            const auto now = core::Clock::system().steady();
            if (config == obeyed && now < due) continue;
            const bool changed = config != obeyed;
            obeyed = config;
            if (changed || !moved) moved = move_listeners(runtime);
            // The address also changes without the settings, when other programs start or stop a
            // gateway.
            const auto answering = runtime.wait(runtime.config_of_answering_gateway());
            std::string address = answering ? answering->listen_url() : "";
            if (ended.stop_requested()) return;
            if (changed || !told || address != known)
                told = runtime.wait(runtime.sync_client_endpoints_to_listen_port()).has_value();
            known = std::move(address);
            due = now + (moved && told ? 10 : 150) * every;
        } while (!wake.wait_for(lock, ended, every, [&] { return ended.stop_requested(); }));
    });
}

}  // namespace ravo::app
