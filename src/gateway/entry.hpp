// Where clients' requests for models come in.
//
// The client is checked, named and counted; then it gets the head of its answer at once, and the
// work runs in the body. From there on every failure is an answer too, a notice that the client
// can show.
#pragma once

#include "gateway/state.hpp"

namespace ravo::gateway {

inline constexpr std::string_view kRefusedText = "网关 API Key 无效或未提供";

// OpenAI-compatible requests of every path.
net::Task<net::Response> enter_openai(GatewayState& state, net::Request request);
// Anthropic Messages.
net::Task<net::Response> enter_messages(GatewayState& state, net::Request request);

// Whether a request may use the gateway, by its peer, its key and the settings of this moment.
struct Admission {
    settings::ConfigSnapshot config;
    std::vector<std::string> accepted_keys;
    bool admitted = false;
};
Admission admit(GatewayState& state, const net::Request& request);

}  // namespace ravo::gateway
