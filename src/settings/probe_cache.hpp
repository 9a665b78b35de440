// Stores the last result for each free route, because probing takes seconds and real requests. The
// file is "experimental-free-probe-cache.json" in the configuration folder. A result is used until
// it is too old or the route gets another address.
//
// No function here fails. A file that is missing, damaged or of another version counts as empty.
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
    std::string fingerprint;  // FreeRoute::key() of the probed route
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

// Returns the stored result for this route, or nothing when there is none or it is too old.
std::optional<FreeModelProbe> fresh_probe(const ProbeCache& cache, const FreeRoute& route,
                                          core::UtcTime now);

// Returns all results that are not too old, in the order of the routes.
std::vector<FreeModelProbe> list_cached_probes(const std::filesystem::path& config_dir,
                                               const FreeRoutes& routes, core::UtcTime now);

// Stores new results and removes those of models that no route has any more.
void remember_probes(const std::filesystem::path& config_dir, const FreeRoutes& routes,
                     const std::vector<FreeModelProbe>& found, core::UtcTime now);

}  // namespace ravo::settings
