// Clients that speak Anthropic Messages.
//
// A provider with a Messages endpoint gets the request as it is; any other gets it as Chat
// Completions and its answer is converted back.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails only when there is no provider.
net::Task<core::Result<Reply>> proxy_messages(const ProxyRequest& request);

}  // namespace ravo::gateway
