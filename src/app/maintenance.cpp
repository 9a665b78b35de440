#include "app/maintenance.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/log.hpp"
#include "gateway/gateway.hpp"
#include "gateway/policy/stores.hpp"
#include "platform/logging.hpp"
#include "skills/clones.hpp"

namespace ravo::app {
namespace {

namespace fs = std::filesystem;
using core::Result;

constexpr std::uint32_t kMostDays = 90;
constexpr std::uint64_t kMostLines = 500;

// Links are not followed, because their targets are not removed.
std::uint64_t measure_bytes(const fs::path& path) {
    std::error_code error;
    const auto status = fs::symlink_status(path, error);
    if (fs::is_regular_file(status)) return fs::file_size(path, error);
    std::uint64_t bytes = 0;
    if (fs::is_directory(status))
        for (fs::directory_iterator entry(path, error), end; !error && entry != end;
             entry.increment(error))
            bytes += measure_bytes(entry->path());
    return bytes;
}

}  // namespace

MaintenanceSettings get_maintenance_settings(AppRuntime& runtime) {
    return {runtime.config_store->config()->log_retention_days};
}

Result<std::uint32_t> set_maintenance_settings(AppRuntime& runtime,
                                               MaintenanceSettingsInput input) {
    const std::uint32_t days = std::min(input.log_retention_days, kMostDays);
    const auto saved = runtime.config_store->edit_config(
        [&](settings::AppConfig& config) { config.log_retention_days = days; });
    if (!saved) return saved.error();
    return days;
}

Result<std::vector<std::string>> read_logs(AppRuntime& runtime, std::uint64_t lines) {
    return platform::tail_log(runtime.config_store->paths().log_file, std::min(lines, kMostLines));
}

Result<CacheReport> clear_cache(AppRuntime& runtime) {
    const skills::StorePaths paths(runtime.config_dir());
    CacheReport report;
    std::error_code error;
    std::vector<fs::path> entries;
    for (fs::directory_iterator entry(paths.cache_dir, error), end; !error && entry != end;
         entry.increment(error))
        entries.push_back(entry->path());
    if (error && error != std::errc::no_such_file_or_directory)
        return core::wrap(fmt::format("无法读取缓存目录 {}", paths.cache_dir.string()),
                          core::system_error(error.value()));
    for (const auto& entry : entries) {
        const std::string name = entry.filename();
        if (name.starts_with('.')) continue;  // locks and unfinished clones
        const std::uint64_t bytes = measure_bytes(entry);
        if (const auto removed = skills::remove_clone(paths, name); !removed) {
            core::log::warning("删除缓存条目失败",
                               {{"error", removed.error().chain()}, {"path", entry.string()}});
            continue;
        }
        ++report.items;
        report.bytes += bytes;
    }

    const auto has_result = [](const policy::ModelEntry& model) {
        return model.last_probe.has_value();
    };
    auto& registry = runtime.stores->model_registry;
    if (registry.read(
            [&](const auto& file) { return std::ranges::none_of(file.entries, has_result); }))
        return report;
    return registry.edit([&](policy::ModelRegistryFile& file) -> Result<CacheReport> {
        report.items += std::ranges::count_if(file.entries, has_result);
        for (auto& model : file.entries) model.last_probe.reset();
        return report;
    });
}

}  // namespace ravo::app
