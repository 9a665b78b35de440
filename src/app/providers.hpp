// The models that the user has configured. They can be added, changed, chosen and removed.
//
// The free provider is one of them. The user only chooses its model.
#pragma once

#include <string>
#include <vector>

#include "app/provider_view.hpp"
#include "app/runtime.hpp"

namespace ravo::app {

using ProviderViews = std::vector<ProviderView>;

// Fails when this can't be the address of a provider. The gateway's own address is not allowed, but
// only the port on which it listens now counts: a local model server may use the one in the
// settings.
net::Task<core::Result<void>> check_base_url(AppRuntime& runtime, std::string typed);

// Every function that changes the providers returns the new list.
net::Task<ProviderViews> list_providers(AppRuntime& runtime);
net::Task<core::Result<ProviderViews>> save_provider(AppRuntime& runtime, ProviderInput input);
// Pools, boxes and the registry still contain the provider's id afterwards.
net::Task<core::Result<ProviderViews>> delete_provider(AppRuntime& runtime, std::string id);
// When the free provider is switched on, it moves to a model that answers.
net::Task<core::Result<ProviderViews>> set_provider_enabled(AppRuntime& runtime, std::string id,
                                                            bool enabled);
net::Task<core::Result<void>> set_active_provider(AppRuntime& runtime, std::string id);

}  // namespace ravo::app
