// The free provider: which of its models answer, moving it to the best one, bringing it back.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "app/providers.hpp"

namespace ravo::app {

using FreeModelProbes = std::vector<settings::FreeModelProbe>;

std::vector<settings::FreeRouteChoice> list_experimental_free_candidates(AppRuntime& runtime);
// What is still known from earlier probes.
FreeModelProbes list_experimental_free_probe_cache(AppRuntime& runtime);

// Both ask for up to 20 seconds. Where the user allows it, the provider then moves to the best
// model.
net::Task<core::Result<settings::FreeModelProbe>> probe_experimental_free_model(AppRuntime& runtime,
                                                                                std::string model);
net::Task<core::Result<FreeModelProbes>> probe_experimental_free_models(AppRuntime& runtime);

// As it was made, switched off, and with its disclaimer to be accepted again.
net::Task<core::Result<ProviderViews>> restore_experimental_free(AppRuntime& runtime);

// Puts on record whether the free provider works. When it does, `choose` may give it another model.
void record_free_probes(settings::AppConfig& config, const settings::FreeRoutes& free_routes,
                        const FreeModelProbes& probes,
                        const std::function<void(settings::ProviderConfig&)>& choose);

}  // namespace ravo::app
