// The few values that every takeover writes into an agent's configuration: addresses of the
// gateway, the client key and the models. All of them come from here, so that files, scripts and
// what the user is shown agree.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {

// The configured key, or the built-in one when it is blank.
std::string client_api_key_for_config(const settings::AppConfig& config);

// Where agents find the gateway. The configuration is the one whose port answers.
struct GatewayEndpoint {
    std::string openai_base;       // "http://127.0.0.1:8787/v1"
    std::string chat_completions;  // the same with "/chat/completions"
    std::string client_key;
};
GatewayEndpoint gateway_endpoint_and_key(const settings::AppConfig& config);

// Whether a value contains this address, in upper or lower case. Port 87871 is not port 8787.
bool mentions_address(std::string_view value, std::string_view address);

// Fills "{anthropic_base}", "{openai_base}" and "{client_key}" in the values of a profile's
// variables.
std::map<std::string, std::string> resolve_env(const settings::AppConfig& config,
                                               std::map<std::string, std::string> env_vars);

// A model as agents know it.
struct RavoModelSpec {
    std::string id;
    bool chat_only = false;  // it calls no tools

    bool operator==(const RavoModelSpec&) const = default;
};

// The models of all enabled providers, never none. `probes` are the cached ones, which tell what
// the free provider's model can do.
std::vector<RavoModelSpec> enabled_public_models(
    const std::vector<settings::ProviderConfig>& providers,
    const std::vector<settings::FreeModelProbe>& probes);

// The same for agents that keep a list of them.
std::vector<RavoModelSpec> public_models(const Situation& situation);

// Whether an agent's file still says what a takeover would write now. `detail` lists what differs.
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
