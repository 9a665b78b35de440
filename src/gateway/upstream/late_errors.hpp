// Masks the upstream's key in errors that come in the middle of an event stream.
#pragma once

#include <string>

#include "net/http.hpp"

namespace ravo::gateway {

// Returns the same events, line by line. The words of the model are not changed, because it may
// have a reason to write the key.
net::BodyPtr mask_late_errors(net::BodyPtr events, std::string key);

}  // namespace ravo::gateway
