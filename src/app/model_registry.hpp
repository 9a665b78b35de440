// The models of each provider. They can be fetched, switched on and off, and probed.
#pragma once

#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "gateway/policy/model_registry.hpp"

namespace ravo::app {

struct ListModelRegistryInput {
    std::string provider_id;

    static constexpr std::string_view record_name = "ListModelRegistryInput";
    static constexpr auto fields =
        core::Fields{core::required("provider_id", &ListModelRegistryInput::provider_id)};
};

struct SetModelEnabledInput {
    std::string provider_id;
    std::string model_name;
    bool enabled = false;

    static constexpr std::string_view record_name = "SetModelEnabledInput";
    static constexpr auto fields = core::Fields{
        core::required("provider_id", &SetModelEnabledInput::provider_id),
        core::required("model_name", &SetModelEnabledInput::model_name),
        core::required("enabled", &SetModelEnabledInput::enabled),
    };
};

struct ProbeModelsInput {
    std::string provider_id;
    std::vector<std::string> model_names;

    static constexpr std::string_view record_name = "ProbeModelsInput";
    static constexpr auto fields = core::Fields{
        core::required("provider_id", &ProbeModelsInput::provider_id),
        core::required("model_names", &ProbeModelsInput::model_names),
    };
};

using ModelEntries = std::vector<policy::ModelEntry>;

// Asks the provider for its models and stores the new ones.
net::Task<core::Result<ModelEntries>> list_model_registry(AppRuntime& runtime,
                                                          ListModelRegistryInput input);
core::Result<void> set_model_enabled(AppRuntime& runtime, SetModelEnabledInput input);
// Probes these models, three at a time, and stores the results.
net::Task<core::Result<ModelEntries>> probe_models(AppRuntime& runtime, ProbeModelsInput input);

}  // namespace ravo::app
