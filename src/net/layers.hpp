// Layers for a router that add general HTTP functions.
#pragma once

#include "net/http.hpp"

namespace ravo::net {

// Allows pages of any origin to send any method and any header. Answers the browser's questions
// before such requests (CORS).
Handler allow_any_origin(Handler next);

// Logs each request and its answer for debugging. Answers with status 500 or more are logged as
// errors.
Handler log_requests(Handler next);

}  // namespace ravo::net
