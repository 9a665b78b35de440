// Presets: named copies of the settings that decide where requests go.
#pragma once

#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "settings/presets.hpp"

namespace ravo::app {

core::Result<std::vector<settings::ConfigPreset>> list_config_presets(AppRuntime& runtime);
core::Result<settings::ConfigPreset> save_config_preset(AppRuntime& runtime, std::string name);
net::Task<core::Result<settings::ConfigPreset>> apply_config_preset(AppRuntime& runtime,
                                                                    std::string id);
core::Result<void> delete_config_preset(AppRuntime& runtime, std::string id);
core::Result<std::string> export_config_preset(AppRuntime& runtime, std::string id);
core::Result<settings::ConfigPreset> import_config_preset(AppRuntime& runtime, std::string text);

}  // namespace ravo::app
