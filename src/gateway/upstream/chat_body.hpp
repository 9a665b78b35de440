// The last changes to a Chat Completions body before it is sent: the user's rules, the model's name
// and the upstream's dialect. Clients of all protocols get the same changes.
#pragma once

#include "gateway/protocol/dialect.hpp"
#include "gateway/request/request.hpp"

namespace ravo::gateway {

// `chat` is the client's own body or one that was converted from another protocol.
std::string finish_chat_body(const ProxyRequest& request, const settings::ProviderConfig& provider,
                             const protocol::RequestBody& chat, const protocol::Dialect& dialect);

}  // namespace ravo::gateway
