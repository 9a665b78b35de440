// The models that the user has configured: adding, changing, choosing and removing them.
//
// The free provider is one of them; of it the user chooses the model alone.
#pragma once

#include <string>
#include <vector>

#include "app/provider_view.hpp"
#include "app/runtime.hpp"

namespace ravo::app {

using ProviderViews = std::vector<ProviderView>;

// Refuses what can't be the address of a provider. The gateway's own address is the one where it
// listens now: a local model server may have the port that it is configured for.
net::Task<core::Result<void>> check_base_url(AppRuntime& runtime, std::string typed);

// Every change returns the list of providers as it is afterwards.
net::Task<ProviderViews> list_providers(AppRuntime& runtime);
net::Task<core::Result<ProviderViews>> save_provider(AppRuntime& runtime, ProviderInput input);
// What else names the provider (pools, boxes, the registry) stays.
net::Task<core::Result<ProviderViews>> delete_provider(AppRuntime& runtime, std::string id);
// Switched on, the free provider moves to a model that answers.
net::Task<core::Result<ProviderViews>> set_provider_enabled(AppRuntime& runtime, std::string id,
                                                            bool enabled);
net::Task<core::Result<void>> set_active_provider(AppRuntime& runtime, std::string id);

}  // namespace ravo::app
