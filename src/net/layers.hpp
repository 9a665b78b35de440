// Layers for a router that are about HTTP itself.
#pragma once

#include "net/http.hpp"

namespace ravo::net {

// Lets pages of any origin ask: any method, any header. Answers their preliminary questions itself.
Handler allow_any_origin(Handler next);

// One debug line for each request and for its answer; answers from 500 on are errors.
Handler log_requests(Handler next);

}  // namespace ravo::net
