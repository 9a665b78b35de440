#include "settings/probe_cache.hpp"

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"

namespace ravo::settings {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t kVersion = 1;

struct CacheFile {
    std::uint32_t version = kVersion;
    ProbeCache entries;

    static constexpr std::string_view record_name = "CacheFile";
    static constexpr auto fields = std::tuple{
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

}  // namespace

ProbeCache load_probe_cache(const std::filesystem::path& config_dir) {
    const auto text = core::read_file(config_dir / "experimental-free-probe-cache.json");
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
    const auto now_ms =
        static_cast<std::uint64_t>(std::max<std::int64_t>(core::unix_milliseconds(now), 0));
    // A verdict from the future was written before the clock was set back.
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

}  // namespace ravo::settings
