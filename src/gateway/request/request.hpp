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
    std::string path;   // without "/" at its beginning
    std::string query;  // "?" and the text behind it, or empty
    net::Headers headers;
    protocol::RequestBody body;
    Client client;
    std::string request_id;
    bool workspace_rules = false;   // true when the user's rules are in the body
    bool asks_for_summary = false;  // the answer replaces the conversation, so it can't be a notice
    std::shared_ptr<EarlyWords> early_words{};
    std::shared_ptr<StreamedResponse> streamed_response{};  // for streaming clients of Responses

    // `prepare` sets the following members.
    std::string model{};  // the client's name for the model
    bool wants_stream = false;
    bool declares_tools = false;
    bool is_codex = false;
    policy::RuleEffects effects{};
    Route route{};
    core::SteadyTime started{};
    Wait* wait = nullptr;  // only for conversations, until there is an answer
};

// Sets the rest of a request's members, from its body and the settings.
void prepare(ProxyRequest& request);

// Returns how long upstreams may be asked again for this request.
policy::RetryBudget retry_budget(const ProxyRequest& request);

// Returns the limit for OpenAI requests that have none. Codex sets no limit, and some upstreams
// then cut its answers short.
std::optional<std::uint64_t> default_max_tokens(const ProxyRequest& request);

}  // namespace ravo::gateway
