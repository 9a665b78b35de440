// The last hand on a Chat Completions body before it goes to an upstream, whatever the client
// speaks. What one upstream wants otherwise than the rest is written here and nowhere else.
#pragma once

#include "gateway/protocol/dialect.hpp"
#include "gateway/request/request.hpp"

namespace ravo::gateway {

// `chat` is the client's own body, or what another protocol's became.
std::string finish_chat_body(const ProxyRequest& request, const settings::ProviderConfig& provider,
                             const protocol::RequestBody& chat, const protocol::Dialect& dialect);

}  // namespace ravo::gateway
