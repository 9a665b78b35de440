// The free upstreams that are built in, and the one provider that stands for all of them.
//
// A free route is a public endpoint with one of its models. The user only sees the provider
// "实验·免费通道". Its model name chooses the route. Address, key and protocol come from the route,
// not from the configuration file. The addresses of the endpoints come from environment variables.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/environment.hpp"
#include "core/record.hpp"
#include "settings/config.hpp"
#include "settings/provider.hpp"

namespace ravo::settings {

// The error message for an endpoint without an address.
inline constexpr std::string_view kNoFreeAddress =
    "免费通道还没有地址：请用 RAVO_FREE_ENDPOINT_A 至 RAVO_FREE_ENDPOINT_E 指定";

struct FreeRoute {
    std::string base_url;  // without a slash at the end
    std::string model;

    // Returns "address|model", which names the route in files.
    std::string key() const;
};

// The result of probing a route.
enum class ProbeCategory { Ok, ChatOnly, Transient, Reject };
constexpr auto spellings(ProbeCategory) {
    using C = ProbeCategory;
    return std::array{core::Spelling{"ok", C::Ok}, core::Spelling{"chat_only", C::ChatOnly},
                      core::Spelling{"transient", C::Transient},
                      core::Spelling{"reject", C::Reject}};
}
enum class ProbeSource { Live, Cache };
constexpr auto spellings(ProbeSource) {
    using S = ProbeSource;
    return std::array{core::Spelling{"live", S::Live}, core::Spelling{"cache", S::Cache}};
}

struct FreeModelProbe {
    std::string name;  // the route's model
    bool available = false;
    std::optional<std::uint64_t> latency_ms;
    std::optional<double> tokens_per_sec;
    bool chat_only = false;  // true: the model can't call tools
    ProbeSource source = ProbeSource::Live;
    std::optional<ProbeCategory> category;

    static constexpr std::string_view record_name = "FreeModelProbe";
    static constexpr auto fields = core::Fields{
        core::required("name", &FreeModelProbe::name),
        core::required("available", &FreeModelProbe::available),
        core::optional("latencyMs", &FreeModelProbe::latency_ms),
        core::optional("tokensPerSec", &FreeModelProbe::tokens_per_sec),
        core::required("chatOnly", &FreeModelProbe::chat_only),
        core::required("source", &FreeModelProbe::source),
        core::optional("category", &FreeModelProbe::category).left_out_when_unset(),
    };
};

struct FreeRouteChoice {
    std::string model;
    std::string host;

    static constexpr std::string_view record_name = "FreeRouteChoice";
    static constexpr auto fields = core::Fields{
        core::required("model", &FreeRouteChoice::model),
        core::required("host", &FreeRouteChoice::host),
    };
};

class FreeRoutes {
public:
    // Reads the endpoints from RAVO_FREE_ENDPOINT_A to _E, for example "https://free.example". An
    // endpoint that is not set gets an address that can't exist. Never send a request there.
    explicit FreeRoutes(const core::Environment& environment);
    bool any_is_set() const;

    // Returns all routes, the preferred one first.
    const std::vector<FreeRoute>& all() const { return routes_; }
    // Returns null when no route has this model.
    const FreeRoute* route_for_model(std::string_view model) const;
    // Returns all other routes, to try when the route of this model fails.
    std::vector<FreeRoute> failover_routes(std::string_view model) const;
    std::vector<FreeRouteChoice> route_choices() const;

    // Sets address, key and protocol of the free provider from the route of its model. An unknown
    // model is replaced by that of the first route. Other providers stay as they are.
    void apply_route(ProviderConfig& provider) const;
    // Calls apply_route for all providers. The configuration file may contain old addresses, from a
    // program with other environment variables.
    void apply_routes(AppConfig& config) const;
    // Switches the free provider to the best route in `probes`. Returns whether that is another
    // route than before.
    bool apply_best_from_probes(ProviderConfig& provider,
                                const std::vector<FreeModelProbe>& probes) const;

    ProviderConfig make_experimental_free_provider() const;
    // Returns a provider for probing one route. It is never stored.
    ProviderConfig probe_provider(std::string_view base_url, std::string_view model) const;

    // Adds the free provider when it is missing, unless the user has removed it. Returns whether
    // the configuration has changed.
    bool ensure_experimental_free(AppConfig& config) const;
    // Resets the free provider to its first state and switches it off.
    void restore_experimental_free(AppConfig& config) const;

private:
    std::string key_for(std::string_view base_url) const;

    std::string keyed_host_;  // the endpoint here needs a key, but accepts any
    std::vector<FreeRoute> routes_;
};

bool is_experimental_free_id(std::string_view provider_id);
bool is_experimental_free(const ProviderConfig& provider);

// Returns the models of all routes, the preferred one first.
std::vector<std::string> candidate_models();
// Returns the model with the most preferred route. If no model has a route, returns the first one.
// Returns nothing for an empty list.
std::optional<std::string> pick_preferred_model(const std::vector<std::string>& models);

// Returns the fastest available model. When two are equally fast, the one with the lower latency
// wins, and then the first one. Returns null when none is available.
const FreeModelProbe* best_probe(const std::vector<FreeModelProbe>& probes);

bool leads_nowhere(std::string_view base_url);

// Returns whether the provider is switched on and has a real address.
bool is_usable(const ProviderConfig& provider);
// Returns null when no provider is usable.
const ProviderConfig* first_usable(const std::vector<ProviderConfig>& providers);

// Returns "host:port" of an address.
std::string host_of(std::string_view url);
// Returns the address for Chat Completions at this endpoint.
std::string chat_url(std::string_view base_url);

}  // namespace ravo::settings
