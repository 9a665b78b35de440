// Requests that are no conversations: embeddings, sound, files, lists of models.
//
// They go to the upstream as they are, and so does its answer: status, type and bytes. A failure is
// a failure here, which libraries understand, and nobody waits to try again: they do that too.
#pragma once

#include "gateway/request/request.hpp"

namespace ravo::gateway {

net::Task<net::Response> relay(const ProxyRequest& request);

}  // namespace ravo::gateway
