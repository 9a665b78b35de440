// What travels with a request to its upstream: the client's own headers, but neither its
// credentials nor what belongs to its connection.
#pragma once

#include <string_view>

#include "core/error.hpp"
#include "gateway/policy/request_rules.hpp"
#include "gateway/protocol/request_body.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// How an upstream is told its key.
enum class Credentials {
    Bearer,           // OpenAI's way
    AnthropicKey,     // an Anthropic-compatible endpoint of another vendor
    AnthropicItself,  // also gets `anthropic-beta`, without which it refuses some bodies
};

// Fails when the key can't stand in a header.
core::Result<net::Headers> copy_forward_headers(const net::Headers& client, std::string_view key,
                                                Credentials credentials,
                                                const policy::RuleEffects& effects,
                                                std::string_view request_id);

// Sets the members that the user's rules name.
void apply_rule_body_fields(protocol::RequestEdit& body, const policy::RuleEffects& effects,
                            std::string_view request_id);

}  // namespace ravo::gateway
