#include "gateway/request/request.hpp"

#include "core/text.hpp"
#include "gateway/protocol/model_rewriter.hpp"
#include "gateway/protocol/summary_request.hpp"
#include "gateway/protocol/tool_calls.hpp"

namespace ravo::gateway {

void prepare(ProxyRequest& request) {
    const json::value& body = request.body.json();
    request.model = protocol::client_visible_model(body);
    request.wants_stream = core::is_true(core::find(&body, "stream"));
    request.asks_for_summary |= protocol::asks_for_summary(body);
    request.declares_tools = protocol::request_declares_tools(body);
    const std::string& client = request.client.name;
    request.is_codex = request.protocol == protocol::ClientProtocol::Responses ||
                       core::equal_ignoring_case(client, "codex");
    request.effects = request_rule_effects(request.state, {client, request.is_codex});
    request.route = request_route(request.state, *request.config, request.model);
    request.started = request.state.clock.steady();
}

policy::RetryBudget retry_budget(const ProxyRequest& request) {
    using namespace std::chrono_literals;
    policy::RetryLimits limits = policy::retry_limits(*request.config);
    // The agent has no head yet. So it can get the status of the failure and wait by itself.
    if (request.asks_for_summary && limits.total > 10s) {
        limits.total = 10s;
        limits.is_chosen = false;
    }
    return {limits, request.started, request.state.clock};
}

std::optional<std::uint64_t> default_max_tokens(const ProxyRequest& request) {
    constexpr std::uint64_t kForCodex = 32768;
    const auto& effects = request.effects;
    if (effects.default_max_tokens || !request.is_codex || effects.codex_max_tokens_disabled)
        return effects.default_max_tokens;
    return kForCodex;
}

}  // namespace ravo::gateway
