// Where clients' requests for models come in.
//
// The client is checked, named and counted. It gets the head of its answer when an upstream has
// taken the request. Most failures are answers too: notices that the client can show.
#pragma once

#include "gateway/request/client.hpp"
#include "gateway/request/state.hpp"

namespace ravo::gateway {

inline constexpr std::string_view kRefusedText = "网关 API Key 无效或未提供";

// OpenAI-compatible requests of every path.
net::Task<net::Response> enter_openai(GatewayState& state, net::Request request);
// Anthropic Messages.
net::Task<net::Response> enter_messages(GatewayState& state, net::Request request);

// Who sends a request, and whether it may use the gateway by the settings of this moment. The
// client keeps the key that lets it in, if that is one of the accepted ones.
struct Admission {
    settings::ConfigSnapshot config;
    Client client;
    bool admitted = false;
};
Admission admit(GatewayState& state, const net::Request& request);

// Names a request in the log: the time and a number, both hexadecimal.
std::string new_request_id(core::UtcTime now);

}  // namespace ravo::gateway
