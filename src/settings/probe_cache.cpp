#include "settings/probe_cache.hpp"

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "settings/config_store.hpp"

namespace ravo::settings {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t kVersion = 1;

struct CacheFile {
    std::uint32_t version = kVersion;
    ProbeCache entries;

    static constexpr std::string_view record_name = "CacheFile";
    static constexpr auto fields = core::Fields{
        core::required("version", &CacheFile::version),
        core::required("entries", &CacheFile::entries),
    };
};

std::chrono::milliseconds lifetime(ProbeCategory category) {
    switch (category) {
        case ProbeCategory::Transient:
            return 10min;
        case ProbeCategory::Reject:
            return 1h;
        default:
            return 6h;
    }
}

std::filesystem::path cache_file(const std::filesystem::path& config_dir) {
    return config_dir / "experimental-free-probe-cache.json";
}

// Returns 0 for times before 1970.
std::uint64_t milliseconds_of(core::UtcTime time) {
    return std::max<std::int64_t>(core::unix_milliseconds(time), 0);
}

}  // namespace

ProbeCache load_probe_cache(const std::filesystem::path& config_dir) {
    const auto text = core::read_file(cache_file(config_dir));
    if (!text || !core::is_utf8(*text)) return {};
    auto file = core::read_json<CacheFile>(*text);
    if (!file || file->version != kVersion) return {};
    return std::move(file->entries);
}

std::optional<FreeModelProbe> fresh_probe(const ProbeCache& cache, const FreeRoute& route,
                                          core::UtcTime now) {
    const auto found = cache.find(route.model);
    if (found == cache.end() || found->second.fingerprint != route.key()) return std::nullopt;
    const CachedVerdict& verdict = found->second;
    const std::uint64_t now_ms = milliseconds_of(now);
    // A result from the future is as good as new: the clock has been set back since then.
    const std::uint64_t age = now_ms > verdict.at_ms ? now_ms - verdict.at_ms : 0;
    if (age >= static_cast<std::uint64_t>(lifetime(verdict.category).count())) return std::nullopt;
    return FreeModelProbe{
        route.model,       verdict.available,  verdict.latency_ms, verdict.tokens_per_sec,
        verdict.chat_only, ProbeSource::Cache, verdict.category};
}

std::vector<FreeModelProbe> list_cached_probes(const std::filesystem::path& config_dir,
                                               const FreeRoutes& routes, core::UtcTime now) {
    const ProbeCache cache = load_probe_cache(config_dir);
    std::vector<FreeModelProbe> probes;
    for (const auto& route : routes.all())
        if (auto probe = fresh_probe(cache, route, now)) probes.push_back(std::move(*probe));
    return probes;
}

void remember_probes(const std::filesystem::path& config_dir, const FreeRoutes& routes,
                     const std::vector<FreeModelProbe>& found, core::UtcTime now) {
    if (!core::make_directories(config_dir)) return;
    const auto lock = lock_config_dir(config_dir);
    CacheFile file;
    file.entries = load_probe_cache(config_dir);
    for (const auto& probe : found) {
        const FreeRoute* route = routes.route_for_model(probe.name);
        if (!route || !probe.category) continue;
        file.entries[route->model] = {probe.available,     probe.chat_only,      *probe.category,
                                      probe.latency_ms,    probe.tokens_per_sec, route->key(),
                                      milliseconds_of(now)};
    }
    std::erase_if(file.entries, [&](const auto& entry) {
        return std::ranges::find(routes.all(), entry.first, &FreeRoute::model) ==
               routes.all().end();
    });
    (void)core::replace_file(cache_file(config_dir), core::write_json_file(file));
}

}  // namespace ravo::settings
