#include "app/idle_probes.hpp"

#include <algorithm>

#include "app/free_channel.hpp"
#include "core/log.hpp"
#include "free/free_models.hpp"

namespace ravo::app {
namespace {

using namespace std::chrono;
using settings::AppConfig, settings::FreeModelProbe, settings::ProviderConfig;

constexpr std::uint64_t kShortestPause = 300;               // seconds
constexpr std::uint64_t kLongestPause = 10 * 365 * 86'400;  // ten years: never

bool in_use(const ProviderConfig& provider) {
    return provider.enabled && settings::is_experimental_free(provider);
}

const ProviderConfig* free_provider(const AppConfig& config) {
    const auto found = std::ranges::find_if(config.providers, in_use);
    return found == config.providers.end() ? nullptr : &*found;
}

bool wants_probes(const AppConfig& config) {
    return config.experimental_free_idle_probe_enabled &&
           config.experimental_free_disclaimer_accepted && free_provider(config);
}

}  // namespace

net::Task<core::Result<void>> run_idle_cycle(AppRuntime& runtime, const core::Clock& clock) {
    core::log::info("experimental free idle probe: starting");
    const auto& free_routes = runtime.config_store->free_routes();
    free_models::TestPlan where_nothing_is_known;
    const auto probes = co_await free_models::test_free_models(
        free_routes, runtime.config_dir(), std::move(where_nothing_is_known), clock);

    const auto config = runtime.config_store->config();
    const ProviderConfig* free = free_provider(*config);
    if (!config->experimental_free_auto_rotate || !free) co_return core::Result<void>();
    const FreeModelProbe* best = settings::best_probe(probes);
    const core::log::Field action("action", "idle_auto_rotate"),
        current("current_route_id", free->model_name),
        candidate("candidate_route_id", best ? best->name : std::string_view());
    if (ProviderConfig copy = *free; !free_routes.apply_best_from_probes(copy, probes)) {
        core::log::info("experimental free idle probe: kept current route",
                        {action, {"reason", "no_better_route"}, current, candidate});
        co_return core::Result<void>();
    }
    auto rotate = [probes, free_routes](AppConfig& newest) {
        record_free_probes(newest, free_routes, probes, [&](ProviderConfig& provider) {
            free_routes.apply_best_from_probes(provider, probes);
        });
    };
    const auto saved = co_await runtime.edit_config(std::move(rotate));
    if (!saved) co_return saved.error();
    core::log::info("experimental free idle probe: rotated to best route",
                    {action,
                     {"reason", "tps_latency_probe"},
                     current,
                     candidate,
                     {"tokens_per_sec", best->tokens_per_sec.value_or(0)},
                     {"latency_ms", best->latency_ms.value_or(0)}});
    co_return core::Result<void>();
}

net::Task<> probe_while_idle(AppRuntime& runtime, const core::Clock& clock, net::Sleep sleep) {
    const auto wanted = [&] { return wants_probes(*runtime.config_store->config()); };
    for (;;) {
        const bool before = wanted();
        const std::uint64_t pause =
            runtime.config_store->config()->experimental_free_idle_probe_interval_secs;
        co_await sleep(std::clamp(pause, kShortestPause, kLongestPause) * 1s);
        if (!before || !wanted()) continue;
        const auto done = co_await run_idle_cycle(runtime, clock);
        if (!done)
            core::log::warning("experimental free idle probe failed",
                               {{"error", done.error().message}});
    }
}

}  // namespace ravo::app
