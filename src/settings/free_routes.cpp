#include "settings/free_routes.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/text.hpp"

namespace ravo::settings {
namespace {

constexpr std::string_view kFreeId = "ravo-free";
constexpr std::string_view kOldFreeId = "ravo-zen-free";

struct Endpoint {
    const char* setting;
    const char* when_unset;
    const char* path;
};
constexpr Endpoint kA{"RAVO_FREE_ENDPOINT_A", "https://free-a.invalid", "/api/gateway"};
constexpr Endpoint kB{"RAVO_FREE_ENDPOINT_B", "https://free-b.invalid", "/api"};
constexpr Endpoint kC{"RAVO_FREE_ENDPOINT_C", "https://free-c.invalid", ""};
constexpr Endpoint kD{"RAVO_FREE_ENDPOINT_D", "https://free-d.invalid", ""};
constexpr Endpoint kE{"RAVO_FREE_ENDPOINT_E", "https://free-e.invalid", "/openai"};

constexpr struct {
    const Endpoint& endpoint;
    std::string_view model;
} kRoutes[] = {
    {kA, "kilo-auto/free"},
    {kA, "baidu/ernie-5.5-flash-preview:free"},
    {kA, "nvidia/nemotron-3-ultra-550b-a55b:free"},
    {kA, "nvidia/nemotron-3-nano-omni-30b-a3b-reasoning:free"},
    {kB, "nvidia/nemotron-3.5-bolt"},
    {kB, "nvidia/nemotron-3-ultra-550b"},
    {kB, "nvidia/muse-glimmer-30b"},
    {kC, "default"},
    {kD, "auto/free"},
    {kE, "openai-fast"},
    {kE, "openai"},
};

std::string origin(const Endpoint& endpoint, const core::Environment& environment) {
    const std::string set = environment.get(endpoint.setting).value_or("");
    return std::string(core::trim_end(set.empty() ? endpoint.when_unset : set, '/'));
}

ProviderConfig* find_free(AppConfig& config) {
    for (auto& provider : config.providers)
        if (is_experimental_free_id(provider.id)) return &provider;
    return nullptr;
}

}  // namespace

std::string FreeRoute::key() const {
    return std::string(core::trim_end(base_url, '/')) + "|" + std::string(core::trim(model));
}

FreeRoutes::FreeRoutes(const core::Environment& environment)
    : keyed_host_(host_of(origin(kC, environment))) {
    for (const auto& [endpoint, model] : kRoutes)
        routes_.push_back({origin(endpoint, environment) + endpoint.path, std::string(model)});
}

bool FreeRoutes::any_is_set() const {
    return !std::ranges::all_of(routes_, leads_nowhere, &FreeRoute::base_url);
}

const FreeRoute* FreeRoutes::route_for_model(std::string_view model) const {
    const auto found = std::find_if(routes_.begin(), routes_.end(), [&](const FreeRoute& route) {
        return core::equal_ignoring_case(route.model, core::trim(model));
    });
    return found == routes_.end() ? nullptr : &*found;
}

std::vector<FreeRoute> FreeRoutes::failover_routes(std::string_view model) const {
    std::vector<FreeRoute> others;
    for (const auto& route : routes_)
        if (!core::equal_ignoring_case(route.model, core::trim(model))) others.push_back(route);
    return others;
}

std::vector<FreeRouteChoice> FreeRoutes::route_choices() const {
    std::vector<FreeRouteChoice> choices;
    for (const auto& route : routes_) choices.push_back({route.model, host_of(route.base_url)});
    return choices;
}

void FreeRoutes::apply_route(ProviderConfig& provider) const {
    if (!is_experimental_free(provider)) return;
    const FreeRoute* chosen = route_for_model(provider.model_name);
    const FreeRoute& route = chosen ? *chosen : routes_.front();
    provider.base_url = route.base_url;
    provider.model_name = route.model;
    provider.api_key = key_for(route.base_url);
    provider.protocol = ProviderProtocol::OpenAi;
    provider.auto_adapt_base_url = false;
    provider.model_alias = kDefaultPublicModel;
}

void FreeRoutes::apply_routes(AppConfig& config) const {
    for (auto& provider : config.providers) apply_route(provider);
}

bool FreeRoutes::apply_best_from_probes(ProviderConfig& provider,
                                        const std::vector<FreeModelProbe>& probes) const {
    const FreeModelProbe* best = best_probe(probes);
    if (!is_experimental_free(provider) || !best ||
        core::equal_ignoring_case(best->name, core::trim(provider.model_name)))
        return false;
    provider.model_name = best->name;
    apply_route(provider);
    return true;
}

ProviderConfig FreeRoutes::make_experimental_free_provider() const {
    ProviderConfig provider;
    provider.id = kFreeId;
    provider.name = "实验·免费通道";
    provider.provider = kFreeId;
    apply_route(provider);
    return provider;
}

ProviderConfig FreeRoutes::probe_provider(std::string_view base_url, std::string_view model) const {
    ProviderConfig provider;
    provider.id = "free-route-probe";
    provider.provider = kFreeId;  // so that the gateway treats it as a free route
    provider.name = "免费路由探测";
    provider.base_url = base_url;
    provider.api_key = key_for(base_url);
    provider.model_name = model;
    provider.auto_adapt_base_url = false;
    return provider;
}

bool FreeRoutes::ensure_experimental_free(AppConfig& config) const {
    bool changed = false;
    const auto old = std::find_if(
        config.providers.begin(), config.providers.end(),
        [](const ProviderConfig& p) { return core::equal_ignoring_case(p.id, kOldFreeId); });
    if (old != config.providers.end()) {
        const bool enabled = old->enabled;
        *old = make_experimental_free_provider();
        old->enabled = enabled;
        if (core::equal_ignoring_case(config.active_provider_id.value_or(""), kOldFreeId))
            config.active_provider_id = kFreeId;
        changed = true;
    }
    const bool in_use = std::any_of(
        config.providers.begin(), config.providers.end(),
        [](const ProviderConfig& p) { return p.enabled && is_experimental_free_id(p.id); });
    if (in_use && !config.experimental_free_disclaimer_accepted) {
        config.experimental_free_disclaimer_accepted = true;
        changed = true;
    }
    if (config.experimental_zen_dismissed || find_free(config)) return changed;

    config.providers.insert(config.providers.begin(), make_experimental_free_provider());
    config.experimental_free_disclaimer_accepted = true;
    if (!config.active_provider_id && is_usable(config.providers.front()))
        config.active_provider_id = kFreeId;
    return true;
}

void FreeRoutes::restore_experimental_free(AppConfig& config) const {
    config.experimental_zen_dismissed = false;
    if (ProviderConfig* provider = find_free(config))
        *provider = make_experimental_free_provider();
    else
        ensure_experimental_free(config);
    find_free(config)->enabled = false;
    if (is_experimental_free_id(config.active_provider_id.value_or("")))
        config.active_provider_id.reset();
    config.experimental_free_disclaimer_accepted = false;
}

std::string FreeRoutes::key_for(std::string_view base_url) const {
    return core::contains(base_url, keyed_host_) ? "unused" : "";
}

bool is_experimental_free_id(std::string_view provider_id) {
    return core::equal_ignoring_case(provider_id, kFreeId) ||
           core::equal_ignoring_case(provider_id, kOldFreeId);
}

bool is_experimental_free(const ProviderConfig& provider) {
    return is_experimental_free_id(provider.id) ||
           core::equal_ignoring_case(provider.provider, kFreeId);
}

std::vector<std::string> candidate_models() {
    std::vector<std::string> models;
    for (const auto& route : kRoutes) models.emplace_back(route.model);
    return models;
}

std::optional<std::string> pick_preferred_model(const std::vector<std::string>& models) {
    for (const auto& route : kRoutes)
        for (const auto& model : models)
            if (core::equal_ignoring_case(model, route.model)) return model;
    if (models.empty()) return std::nullopt;
    return models.front();
}

const FreeModelProbe* best_probe(const std::vector<FreeModelProbe>& probes) {
    constexpr auto kNever = std::numeric_limits<std::uint64_t>::max();
    const auto better = [&](const FreeModelProbe& a, const FreeModelProbe& b) {
        const double lead = a.tokens_per_sec.value_or(0) - b.tokens_per_sec.value_or(0);
        if (std::abs(lead) > std::numeric_limits<double>::epsilon()) return lead > 0;
        return a.latency_ms.value_or(kNever) < b.latency_ms.value_or(kNever);
    };
    const FreeModelProbe* best = nullptr;
    for (const auto& probe : probes)
        if (probe.available && (!best || better(probe, *best))) best = &probe;
    return best;
}

bool leads_nowhere(std::string_view base_url) {
    return host_of(base_url).ends_with(".invalid");
}

bool is_usable(const ProviderConfig& provider) {
    return provider.enabled && !leads_nowhere(provider.base_url);
}

const ProviderConfig* first_usable(const std::vector<ProviderConfig>& providers) {
    const auto found = std::ranges::find_if(providers, is_usable);
    return found == providers.end() ? nullptr : &*found;
}

std::string host_of(std::string_view url) {
    constexpr std::string_view kMark = "://";
    if (const auto scheme = url.find(kMark); scheme != std::string_view::npos) {
        url.remove_prefix(scheme + kMark.size());
        url = url.substr(0, url.find(kMark));
    }
    return std::string(url.substr(0, url.find('/')));
}

std::string chat_url(std::string_view base_url) {
    const std::string base(core::trim_end(base_url, '/'));
    if (base.ends_with("/chat/completions")) return base;
    const bool complete =
        base.ends_with("/v1") || base.ends_with("/openai") || base.ends_with("/gateway");
    return base + (complete ? "/chat/completions" : "/v1/chat/completions");
}

}  // namespace ravo::settings
