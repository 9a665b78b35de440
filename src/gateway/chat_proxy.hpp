// Clients that speak Chat Completions, and every other path of an OpenAI-compatible upstream.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails only when there is no provider or its key can't be sent.
net::Task<core::Result<Reply>> proxy_chat(const ProxyRequest& request);

}  // namespace ravo::gateway
