#include "app/presets.hpp"

namespace ravo::app {

using core::Clock, core::Result;
using settings::ConfigPreset;

Result<std::vector<ConfigPreset>> list_config_presets(AppRuntime& runtime) {
    return settings::list_config_presets(runtime.config_dir());
}

Result<ConfigPreset> save_config_preset(AppRuntime& runtime, std::string name) {
    return settings::save_config_preset(runtime.config_dir(), *runtime.config_store->config(), name,
                                        Clock::system());
}

net::Task<Result<ConfigPreset>> apply_config_preset(AppRuntime& runtime, std::string id) {
    auto work = [store = runtime.config_store, id] {
        return settings::apply_config_preset(
            store->paths().config_dir, id,
            [&](const auto& change) { return store->edit_config(change); });
    };
    auto applied = co_await net::run_blocking(std::move(work));
    if (applied) co_await runtime.refresh_agents_models();
    co_return applied;
}

Result<void> delete_config_preset(AppRuntime& runtime, std::string id) {
    return settings::delete_config_preset(runtime.config_dir(), id);
}

Result<std::string> export_config_preset(AppRuntime& runtime, std::string id) {
    return settings::export_config_preset(runtime.config_dir(), id);
}

Result<ConfigPreset> import_config_preset(AppRuntime& runtime, std::string text) {
    return settings::import_config_preset(runtime.config_dir(), *runtime.config_store->config(),
                                          text, Clock::system());
}

}  // namespace ravo::app
