// Requests that are no conversations: embeddings, sound, files, lists of models.
//
// They go to the upstream as they are, and its answer comes back as it is: status, type and bytes.
// A failure keeps its status, because libraries understand it and try again by themselves.
#pragma once

#include "gateway/request/request.hpp"

namespace ravo::gateway {

net::Task<net::Response> relay(const ProxyRequest& request);

}  // namespace ravo::gateway
