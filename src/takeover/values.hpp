// The values that takeovers write into agents' configurations: the gateway's addresses, the client
// key and the models. All code gets them here, so files, scripts and pages show the same values.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {

// Returns the client key of the settings, or the built-in key when it is blank.
std::string client_api_key_for_config(const settings::AppConfig& config);

// What agents need to reach the gateway.
struct GatewayEndpoint {
    std::string openai_base;       // "http://127.0.0.1:8787/v1"
    std::string chat_completions;  // `openai_base` and "/chat/completions"
    std::string client_key;
};
// `config` must hold the port that the gateway uses now.
GatewayEndpoint gateway_endpoint_and_key(const settings::AppConfig& config);

// Replaces "{anthropic_base}", "{openai_base}" and "{client_key}" in the values of a profile's
// variables.
std::map<std::string, std::string> resolve_env(const settings::AppConfig& config,
                                               std::map<std::string, std::string> env_vars);

// A model of the gateway, as agents get to know it.
struct RavoModelSpec {
    std::string id;
    bool chat_only = false;  // the model can't call tools

    bool operator==(const RavoModelSpec&) const = default;
};

// Returns the models of all enabled providers, or the default model when there are none. `probes`
// are the latest probes of the free models. They tell whether a free model can call tools.
std::vector<RavoModelSpec> enabled_public_models(
    const std::vector<settings::ProviderConfig>& providers,
    const std::vector<settings::FreeModelProbe>& probes);

// Returns the models for agents that have their own list of models.
std::vector<RavoModelSpec> public_models(const Situation& situation);

// Tells whether an agent's file differs from what a takeover would write now. `detail` lists the
// differences.
struct Drift {
    bool drifted = false;
    std::string detail;

    explicit Drift(const std::vector<std::string>& findings);

    static constexpr std::string_view record_name = "Drift";
    static constexpr auto fields = core::Fields{
        core::required("drifted", &Drift::drifted),
        core::required("detail", &Drift::detail),
    };
};

}  // namespace ravo::takeover
