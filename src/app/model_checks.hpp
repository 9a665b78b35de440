// Tests models before and after they are saved, and lists the models that the user can choose.
//
// A test that fails is a result, not an error.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "free/connectivity_probe.hpp"

namespace ravo::app {

// A provider as the user has entered it in a form.
struct ListModelsInput {
    std::string base_url;
    std::string api_key;
    settings::ProviderProtocol protocol = settings::ProviderProtocol::OpenAi;
    std::optional<std::string> vendor_id;
    bool auto_adapt_base_url = true;

    static constexpr std::string_view record_name = "ListModelsInput";
    static constexpr auto fields = core::Fields{
        core::required("base_url", &ListModelsInput::base_url),
        core::required("api_key", &ListModelsInput::api_key),
        core::required("protocol", &ListModelsInput::protocol),
        core::optional("vendor_id", &ListModelsInput::vendor_id),
        core::defaulted("auto_adapt_base_url", &ListModelsInput::auto_adapt_base_url),
    };
};

struct ModelTestResult {
    std::string model_name;
    bool available = false;
    std::optional<std::uint64_t> latency_ms;
    std::optional<double> tokens_per_sec;  // for models that are available

    static constexpr std::string_view record_name = "ModelTestResult";
    static constexpr auto fields = core::Fields{
        core::required("modelName", &ModelTestResult::model_name),
        core::required("available", &ModelTestResult::available),
        core::required("latencyMs", &ModelTestResult::latency_ms),
        core::required("tokensPerSec", &ModelTestResult::tokens_per_sec),
    };
};

// Stores the outcome of a test with the provider, unless its key or address has changed meanwhile.
// `error` is unset when the model has answered.
net::Task<core::Result<void>> store_test(AppRuntime& runtime, settings::ProviderConfig tested,
                                         std::optional<std::string> error);

// Stores the result with the provider.
net::Task<core::Result<free_models::ProviderTestOutcome>> test_provider(AppRuntime& runtime,
                                                                        std::string id);
// Tests a provider that is not saved yet. When it is saved unchanged, it keeps the outcome.
net::Task<core::Result<free_models::ProbeReport>> test_provider_draft(AppRuntime& runtime,
                                                                      ListModelsInput draft,
                                                                      std::string model_name);
// Tests the models that are switched on in the registry. The results are in the order in which the
// tests end.
net::Task<core::Result<std::vector<ModelTestResult>>> test_provider_models(AppRuntime& runtime,
                                                                           std::string id);
net::Task<core::Result<std::vector<std::string>>> list_provider_models(AppRuntime& runtime,
                                                                       ListModelsInput draft);

}  // namespace ravo::app
