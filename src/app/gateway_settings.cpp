#include "app/gateway_settings.hpp"

namespace ravo::app {

settings::AppConfig get_config(AppRuntime& runtime) {
    return *runtime.config_store->config();
}

core::Result<void> set_failover(AppRuntime& runtime, bool enabled) {
    const auto saved = runtime.config_store->edit_config(
        [&](settings::AppConfig& config) { config.failover_enabled = enabled; });
    if (!saved) return saved.error();
    return {};
}

}  // namespace ravo::app
