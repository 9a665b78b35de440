// The headers of a request to an upstream: the client's own ones, but neither its credentials nor
// the headers of its connection.
#pragma once

#include <string_view>

#include "core/error.hpp"
#include "gateway/policy/request_rules.hpp"
#include "gateway/protocol/request_body.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// How an upstream gets its key.
enum class Credentials {
    Bearer,           // OpenAI's way
    AnthropicKey,     // for Anthropic-compatible endpoints of other vendors
    AnthropicItself,  // for Anthropic, which also needs `anthropic-beta` for some bodies
};

// Fails when the key has characters that are not allowed in a header.
core::Result<net::Headers> copy_forward_headers(const net::Headers& client, std::string_view key,
                                                Credentials credentials,
                                                const policy::RuleEffects& effects,
                                                std::string_view request_id);

// Sets the members that the user's rules name.
void apply_rule_body_fields(protocol::RequestEdit& body, const policy::RuleEffects& effects,
                            std::string_view request_id);

}  // namespace ravo::gateway
