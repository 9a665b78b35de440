// Which upstreams a request may use, in which order, with which model and key.
//
// A request for a strategy box goes to the box's members; any other goes to the active provider
// and, with failover, to the rest. All that is decided once, when the request comes in. A key is
// drawn only when its upstream is about to be asked.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "gateway/policy/request_rules.hpp"
#include "gateway/policy/strategy_boxes.hpp"
#include "gateway/request/state.hpp"
#include "settings/config.hpp"

namespace ravo::gateway {

struct Route {
    std::vector<settings::ProviderConfig> providers;  // with the model that they get
    std::optional<std::string> box_id;
    bool names_box = false;                    // the request does; else the active model led there
    std::optional<std::uint64_t> cooldown_ms;  // of the box
};

// A key that an upstream has refused while it was asked for one request.
struct RefusedKey {
    std::string key;
    policy::NoticeKind reason;
    bool for_now = false;      // the next pass may use the key again
    bool is_at_fault = false;  // no other request would get an answer with the key
};

// One request to one upstream.
struct Attempt {
    settings::ProviderConfig provider;
    std::string route_key;
    bool free_route = false;
    std::size_t position = 0;  // in the pass; what is not first is a failover
    std::size_t index = 0;     // among those that share a limit on answers without tool calls
    std::size_t count = 1;     // of them
    bool key_drawn = false;
    std::vector<RefusedKey> refused_keys{};

    bool has_key() const;
};

// The enabled provider that the user made active, else the first enabled one; null when there is
// none.
const settings::ProviderConfig* primary_provider(const settings::AppConfig& config);

// Names an upstream for circuits and logs. Each free route has its own.
std::string route_key(const settings::ProviderConfig& provider);
// An upstream that refuses a key rests for that key alone: another one is worth asking with.
std::string circuit_name(const Attempt& attempt);

// The box that answers to a model name, else to `fallback`; null when there is none.
const policy::StrategyBox* resolve_box(const std::vector<policy::StrategyBox>& boxes,
                                       std::string_view model, std::string_view fallback);

Route request_route(GatewayState& state, const settings::AppConfig& config, std::string_view model);

// The attempts of one pass: one for each provider; for a free route also one for each of the other
// free routes, when failover is on. With `each_alone`, each provider has its own limit on answers
// without tool calls; otherwise all attempts share one.
std::vector<Attempt> upstream_attempts(const Route& route, const settings::AppConfig& config,
                                       const settings::FreeRoutes& free_routes, bool each_alone);

// Gives an attempt the next key of its provider's pool. The attempt keeps the key in all passes,
// until the upstream refuses it. Returns a reason when there is no key that may be used now. Call
// it just before the upstream is asked: a key that is drawn but not used misses its turn.
std::optional<policy::NoticeKind> draw_key(GatewayState& state, Attempt& attempt);

// Call it when an attempt has an answer. The upstreams then rest for all keys that they refused
// before. If the request may have been at fault, the key rests only when another key of the same
// upstream got the answer.
void rest_refused_keys(GatewayState& state, const std::vector<Attempt>& attempts,
                       const Attempt& answered);

// What the user's rules do to a request.
policy::RuleEffects request_rule_effects(GatewayState& state, const policy::RuleContext& request);

}  // namespace ravo::gateway
