// Clients that speak OpenAI Responses.
//
// A few upstreams take such requests as they are, if no tools are declared; all others get them as
// Chat Completions. One that refuses tools is asked again in command mode.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails when there is no provider, its key can't be sent or the request is no JSON.
net::Task<core::Result<Reply>> proxy_responses(ProxyRequest& request);

}  // namespace ravo::gateway
