// One client request on its way through the gateway.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "gateway/policy/retry_budget.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "gateway/protocol/request_body.hpp"
#include "gateway/request/client.hpp"
#include "gateway/request/state.hpp"
#include "gateway/request/streamed_response.hpp"
#include "gateway/request/upstreams.hpp"

namespace ravo::gateway {

class Wait;

struct ProxyRequest {
    GatewayState& state;
    settings::ConfigSnapshot config;
    protocol::ClientProtocol protocol;
    std::string method;
    std::string path;   // without the slash in front
    std::string query;  // "?" and what follows, or empty
    net::Headers headers;
    protocol::RequestBody body;
    Client client;
    std::string request_id;
    bool workspace_rules = false;   // the user's rules are in the body
    bool asks_for_summary = false;  // that will replace the conversation: no notice will do
    std::shared_ptr<EarlyWords> early_words{};
    std::shared_ptr<StreamedResponse> streamed_response{};  // of a client that wants one

    // What follows from the above.
    std::string model{};  // as the client calls it
    bool wants_stream = false;
    bool declares_tools = false;
    bool is_codex = false;
    policy::RuleEffects effects{};
    Route route{};
    core::SteadyTime started{};
    Wait* wait = nullptr;  // of a conversation, until there is an answer
};

// The rest of a request's record, from its body and the settings.
void prepare(ProxyRequest& request);

// How long upstreams may be asked again for the request.
policy::RetryBudget retry_budget(const ProxyRequest& request);

// For OpenAI requests without a limit of their own. Codex sets none, and some upstreams then cut
// its answers short.
std::optional<std::uint64_t> default_max_tokens(const ProxyRequest& request);

}  // namespace ravo::gateway
