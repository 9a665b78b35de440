// Clients that speak Anthropic Messages.
//
// A provider with a Messages endpoint gets the request unchanged. Other providers get it as Chat
// Completions, and their answer is converted back.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails only when there is no provider.
net::Task<core::Result<Reply>> proxy_messages(const ProxyRequest& request);

}  // namespace ravo::gateway
