// Tests the models of the free provider, moves the provider to the best one, and restores it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "app/providers.hpp"

namespace ravo::app {

using FreeModelProbes = std::vector<settings::FreeModelProbe>;

std::vector<settings::FreeRouteChoice> list_experimental_free_candidates(AppRuntime& runtime);
// Returns the results of earlier probes that are still valid.
FreeModelProbes list_experimental_free_probe_cache(AppRuntime& runtime);

// Both wait for answers for up to 20 seconds. If the user allows it, the provider then moves to the
// best model.
net::Task<core::Result<settings::FreeModelProbe>> probe_experimental_free_model(AppRuntime& runtime,
                                                                                std::string model);
net::Task<core::Result<FreeModelProbes>> probe_experimental_free_models(AppRuntime& runtime);

// The provider is as it was at first: switched off, and the user must accept its disclaimer again.
net::Task<core::Result<ProviderViews>> restore_experimental_free(AppRuntime& runtime);

// Stores whether the free provider works. If it does, `choose` may give it another model.
void record_free_probes(settings::AppConfig& config, const settings::FreeRoutes& free_routes,
                        const FreeModelProbes& probes,
                        const std::function<void(settings::ProviderConfig&)>& choose);

}  // namespace ravo::app
