// Named sets of the settings that decide where requests go.
//
// Three presets are built in. The user's own presets are in "config-presets.json" in the
// configuration folder. The error messages here are written for the user.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/record.hpp"
#include "settings/config_store.hpp"

namespace ravo::settings {

// These fields have the same meaning as in AppConfig.
struct PresetSettings {
    std::optional<std::string> active_provider_id;  // empty: keeps the active provider
    bool failover_enabled = AppConfig().failover_enabled;
    std::optional<std::uint64_t> upstream_retry_budget_ms;
    std::optional<std::uint64_t> upstream_retry_single_ms;
    bool experimental_free_idle_probe_enabled = false;
    bool experimental_free_auto_rotate = false;

    static constexpr std::string_view record_name = "PresetSettings";
    static constexpr auto fields = core::Fields{
        core::optional("activeProviderId", &PresetSettings::active_provider_id),
        core::required("failoverEnabled", &PresetSettings::failover_enabled),
        core::optional("upstreamRetryBudgetMs", &PresetSettings::upstream_retry_budget_ms),
        core::optional("upstreamRetrySingleMs", &PresetSettings::upstream_retry_single_ms),
        core::required("experimentalFreeIdleProbeEnabled",
                       &PresetSettings::experimental_free_idle_probe_enabled),
        core::required("experimentalFreeAutoRotate",
                       &PresetSettings::experimental_free_auto_rotate),
    };
};

struct ConfigPreset {
    std::string id;
    std::string name;
    bool builtin = false;
    PresetSettings settings;
    std::string updated_at;

    static constexpr std::string_view record_name = "ConfigPreset";
    static constexpr auto fields = core::Fields{
        core::required("id", &ConfigPreset::id),
        core::required("name", &ConfigPreset::name),
        core::required("builtin", &ConfigPreset::builtin),
        core::required("settings", &ConfigPreset::settings),
        core::required("updatedAt", &ConfigPreset::updated_at),
    };
};

// Returns all presets, the built-in ones first.
core::Result<std::vector<ConfigPreset>> list_config_presets(const std::filesystem::path& directory);
// Saves the current settings as a preset. Replaces the user's own preset with the same name.
core::Result<ConfigPreset> save_config_preset(const std::filesystem::path& directory,
                                              const AppConfig& now, std::string_view name,
                                              const core::Clock& clock);
// Applies the settings of a preset. `edit_config` is the function of ConfigStore, or one that calls
// it and does more.
using EditConfig = std::function<core::Result<ConfigSnapshot>(
    const std::function<core::Result<void>(AppConfig&)>&)>;
core::Result<ConfigPreset> apply_config_preset(const std::filesystem::path& directory,
                                               std::string_view id, const EditConfig& edit_config);
core::Result<void> delete_config_preset(const std::filesystem::path& directory,
                                        std::string_view id);

// Returns a preset as text, for another machine or a colleague. Fails when the text seems to
// contain a secret.
core::Result<std::string> export_config_preset(const std::filesystem::path& directory,
                                               std::string_view id);
// Saves a preset from an exported text. Leaves its provider out if `now` doesn't have it.
core::Result<ConfigPreset> import_config_preset(const std::filesystem::path& directory,
                                                const AppConfig& now, std::string_view text,
                                                const core::Clock& clock);

}  // namespace ravo::settings
