// The built-in free upstreams, and the one provider that stands for all of them.
//
// A free route is a public endpoint and one of its models. The user sees a single provider,
// "实验·免费通道": its model name picks the route, and address, key and protocol follow from that,
// not from the configuration file. Where the endpoints are is a matter of deployment:
// FreeRoutes takes their addresses from the environment.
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

// What to say of an endpoint that is not configured.
inline constexpr std::string_view kNoFreeAddress =
    "免费通道还没有地址：请用 RAVO_FREE_ENDPOINT_A 至 RAVO_FREE_ENDPOINT_E 指定";

struct FreeRoute {
    std::string base_url;  // without a slash at the end
    std::string model;

    // Names the route in files: "address|model".
    std::string key() const;
};

// What a probe of a route found.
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
    bool chat_only = false;  // answers, but calls no tools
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
    // RAVO_FREE_ENDPOINT_A to _E name the endpoints, for example "https://free.example". One that
    // is not set gets an address that leads nowhere, and no request may go there.
    explicit FreeRoutes(const core::Environment& environment);
    bool any_is_set() const;

    // In order of preference.
    const std::vector<FreeRoute>& all() const { return routes_; }
    // Null when no route has this model.
    const FreeRoute* route_for_model(std::string_view model) const;
    // Where to go when this model's route fails: all the others.
    std::vector<FreeRoute> failover_routes(std::string_view model) const;
    std::vector<FreeRouteChoice> route_choices() const;

    // Points the free provider at the route of its model, or at the first route. Leaves every
    // other provider alone.
    void apply_route(ProviderConfig& provider) const;
    // The same for all of them: a file holds the addresses of the program that wrote it.
    void apply_routes(AppConfig& config) const;
    // Switches the free provider to the best route that was probed. True when that is a new one.
    bool apply_best_from_probes(ProviderConfig& provider,
                                const std::vector<FreeModelProbe>& probes) const;

    ProviderConfig make_experimental_free_provider() const;
    // For probing one route. Never part of a configuration.
    ProviderConfig probe_provider(std::string_view base_url, std::string_view model) const;

    // Adds the free provider to a configuration that has none, unless the user removed it. True
    // when the configuration changed.
    bool ensure_experimental_free(AppConfig& config) const;
    // Brings the free provider back as it was made, but switched off.
    void restore_experimental_free(AppConfig& config) const;

private:
    std::string key_for(std::string_view base_url) const;

    std::string keyed_host_;  // its endpoint wants some key, but any will do
    std::vector<FreeRoute> routes_;
};

bool is_experimental_free_id(std::string_view provider_id);
bool is_experimental_free(const ProviderConfig& provider);

// The models of all routes, in order of preference.
std::vector<std::string> candidate_models();
// The one to prefer: that of the earliest route, else the first. Empty for an empty list.
std::optional<std::string> pick_preferred_model(const std::vector<std::string>& models);

// The fastest available one; of equals that with the lower latency, then the earlier. Null when
// none is available.
const FreeModelProbe* best_probe(const std::vector<FreeModelProbe>& probes);

bool leads_nowhere(std::string_view base_url);

// Switched on, and with an address that leads somewhere.
bool is_usable(const ProviderConfig& provider);
// Null when no provider is usable.
const ProviderConfig* first_usable(const std::vector<ProviderConfig>& providers);

// "host:port" of an address.
std::string host_of(std::string_view url);
// Where an endpoint takes Chat Completions.
std::string chat_url(std::string_view base_url);

}  // namespace ravo::settings
