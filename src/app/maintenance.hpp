// Logs and caches, and how long the program keeps them.
#pragma once

#include <string>
#include <vector>

#include "app/runtime.hpp"

namespace ravo::app {

struct MaintenanceSettings {
    std::uint32_t log_retention_days = 0;

    static constexpr std::string_view record_name = "MaintenanceSettings";
    static constexpr auto fields =
        core::Fields{core::required("logRetentionDays", &MaintenanceSettings::log_retention_days)};
};
struct MaintenanceSettingsInput {
    std::uint32_t log_retention_days = 0;

    static constexpr std::string_view record_name = "MaintenanceSettingsInput";
    static constexpr auto fields = core::Fields{
        core::required("log_retention_days", &MaintenanceSettingsInput::log_retention_days)};
};

MaintenanceSettings get_maintenance_settings(AppRuntime& runtime);
// Returns the number of days that was stored, which is never more than 90.
core::Result<std::uint32_t> set_maintenance_settings(AppRuntime& runtime,
                                                     MaintenanceSettingsInput input);

// Returns the last lines of the log, the oldest first, and never more than 500.
core::Result<std::vector<std::string>> read_logs(AppRuntime& runtime, std::uint64_t lines);

struct CacheReport {
    std::uint64_t items = 0;  // removed folders, and results of model probes
    std::uint64_t bytes = 0;

    static constexpr std::string_view record_name = "CacheReport";
    static constexpr auto fields = core::Fields{
        core::required("items", &CacheReport::items),
        core::required("bytes", &CacheReport::bytes),
    };
};

// Removes what can be fetched again: clones of skill repositories and the results of model probes.
core::Result<CacheReport> clear_cache(AppRuntime& runtime);

}  // namespace ravo::app
