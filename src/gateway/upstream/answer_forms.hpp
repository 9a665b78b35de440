// An answer is one JSON document or a stream of events. Clients get the form that they asked for,
// although some upstreams ignore `stream` and send the other one.
#pragma once

#include "gateway/upstream/upstream_call.hpp"

namespace ravo::gateway {

// Converts answers of one protocol from one form to the other.
struct Forms {
    core::Result<std::string> (*whole)(std::string_view events);
    core::Result<std::string> (*events)(std::string_view answer);
};
extern const Forms kChatForms, kMessagesForms, kResponsesForms;

// Returns the answer's body in the form that the client asked for. Fails when a JSON document
// breaks off.
net::Task<core::Result<net::BodyPtr>> in_wanted_form(const ProxyRequest& request,
                                                     UpstreamAnswer& answer,
                                                     const Forms& forms = kChatForms);

}  // namespace ravo::gateway
