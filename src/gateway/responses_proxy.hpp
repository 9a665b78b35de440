// Clients that speak OpenAI Responses.
//
// A few upstreams take such requests unchanged, if they declare no tools. All others get them as
// Chat Completions. An upstream that refuses tools is asked again in command mode.
#pragma once

#include "gateway/request/proxy.hpp"

namespace ravo::gateway {

// Fails when there is no provider, when its key can't be sent, or when the request is no JSON.
net::Task<core::Result<Reply>> proxy_responses(ProxyRequest& request);

}  // namespace ravo::gateway
