// What the last probe of each free route found, in "experimental-free-probe-cache.json" in the
// configuration directory. Probing takes seconds and real requests, so a verdict counts until it
// is too old for its kind or its route has another address.
//
// Nothing here fails: a file that is missing, damaged or of another version holds no verdicts.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "settings/free_routes.hpp"

namespace ravo::settings {

struct CachedVerdict {
    bool available = false;
    bool chat_only = false;
    ProbeCategory category = ProbeCategory::Reject;
    std::optional<std::uint64_t> latency_ms;
    std::optional<double> tokens_per_sec;
    std::string fingerprint;  // FreeRoute::key() of the route that was probed
    std::uint64_t at_ms = 0;

    static constexpr std::string_view record_name = "CachedVerdict";
    static constexpr auto fields = core::Fields{
        core::required("available", &CachedVerdict::available),
        core::required("chatOnly", &CachedVerdict::chat_only),
        core::required("category", &CachedVerdict::category),
        core::defaulted("latencyMs", &CachedVerdict::latency_ms),
        core::defaulted("tokensPerSec", &CachedVerdict::tokens_per_sec),
        core::required("fingerprint", &CachedVerdict::fingerprint),
        core::required("atMs", &CachedVerdict::at_ms),
    };
};

using ProbeCache = std::map<std::string, CachedVerdict>;  // by model

ProbeCache load_probe_cache(const std::filesystem::path& config_dir);

// The verdict on this route, unless it is too old or there is none.
std::optional<FreeModelProbe> fresh_probe(const ProbeCache& cache, const FreeRoute& route,
                                          core::UtcTime now);

// The fresh verdicts, in the order of the routes.
std::vector<FreeModelProbe> list_cached_probes(const std::filesystem::path& config_dir,
                                               const FreeRoutes& routes, core::UtcTime now);

// Puts down what was found now and forgets models that no route has any more.
void remember_probes(const std::filesystem::path& config_dir, const FreeRoutes& routes,
                     const std::vector<FreeModelProbe>& found, core::UtcTime now);

}  // namespace ravo::settings
