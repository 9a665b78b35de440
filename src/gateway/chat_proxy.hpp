// Clients that speak Chat Completions.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails only when there is no provider, or when its key can't be sent.
net::Task<core::Result<Reply>> proxy_chat(const ProxyRequest& request);

}  // namespace ravo::gateway
