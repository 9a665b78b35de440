#include "takeover/values.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::takeover {

std::string client_api_key_for_config(const settings::AppConfig& config) {
    const std::string_view key = core::trim(config.gateway_client_api_key);
    return key.empty() ? settings::default_gateway_client_api_key() : std::string(key);
}

GatewayEndpoint gateway_endpoint_and_key(const settings::AppConfig& config) {
    const std::string base = config.listen_url() + "/v1";
    return {base, base + "/chat/completions", client_api_key_for_config(config)};
}

std::map<std::string, std::string> resolve_env(const settings::AppConfig& config,
                                               std::map<std::string, std::string> env_vars) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(config);
    for (auto& [name, value] : env_vars) {
        value = core::replace_all(std::move(value), "{anthropic_base}", config.listen_url());
        value = core::replace_all(std::move(value), "{openai_base}", gateway.openai_base);
        value = core::replace_all(std::move(value), "{client_key}", gateway.client_key);
    }
    return env_vars;
}

std::vector<RavoModelSpec> enabled_public_models(
    const std::vector<settings::ProviderConfig>& providers,
    const std::vector<settings::FreeModelProbe>& probes) {
    std::vector<RavoModelSpec> models;
    for (const auto& provider : providers) {
        if (!provider.enabled) continue;
        RavoModelSpec model{settings::public_model_id(provider)};
        if (std::any_of(models.begin(), models.end(),
                        [&](const auto& earlier) { return earlier.id == model.id; }))
            continue;
        const auto probe = std::find_if(probes.begin(), probes.end(), [&](const auto& probe) {
            return core::equal_ignoring_case(probe.name, provider.model_name);
        });
        model.chat_only =
            settings::is_experimental_free(provider) && probe != probes.end() && probe->chat_only;
        models.push_back(std::move(model));
    }
    if (models.empty()) models.push_back({std::string(settings::kDefaultPublicModel)});
    return models;
}

std::vector<RavoModelSpec> public_models(const Situation& situation) {
    auto models = enabled_public_models(situation.config.providers, situation.probes);
    for (auto& model : models)
        for (const auto& probe : situation.probes)
            if (core::equal_ignoring_case(probe.name, model.id)) model.chat_only = probe.chat_only;
    return models;
}

Drift::Drift(const std::vector<std::string>& findings)
    : drifted(!findings.empty()), detail(core::join(findings, "；")) {}

}  // namespace ravo::takeover
