// The place where clients' requests for models arrive.
//
// The gateway checks, names and counts the client. The client gets the head of its answer when an
// upstream has taken the request. Most failures reach it as an answer too: a notice that it can
// show.
#pragma once

#include "gateway/request/client.hpp"
#include "gateway/request/state.hpp"

namespace ravo::gateway {

inline constexpr std::string_view kRefusedText = "网关 API Key 无效或未提供";
inline constexpr std::string_view kOnlyQuestionsText =
    "这里只能向模型提问，比如 /v1/chat/completions；别的请求要用网关自己的密钥";

// When the requests in progress are longer than this together, no more is read from colleagues.
inline constexpr std::uint64_t kMostHeldBytes = 512 * 1024 * 1024;

// Takes OpenAI-compatible requests with any path.
net::Task<net::Response> enter_openai(GatewayState& state, net::Request request);
// Takes requests for Anthropic Messages.
net::Task<net::Response> enter_messages(GatewayState& state, net::Request request);

// Who sends a request, and whether it may use the gateway with the current settings. `client.key`
// is the key that lets the client in, if it is one of the accepted keys.
struct Admission {
    settings::ConfigSnapshot config;
    Client client;
    bool admitted = false;
};
Admission admit(GatewayState& state, const net::Request& request);
// Whether a client that was let in is neither the owner's program nor has the gateway's own key.
bool is_colleague(const Admission& admission, const net::Request& request);

// Returns a name for a request in the log: the time and a number, both hexadecimal.
std::string new_request_id(core::UtcTime now);

}  // namespace ravo::gateway
