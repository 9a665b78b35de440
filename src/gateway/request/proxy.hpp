// How a client request goes through its upstreams.
//
// The three protocols differ in how they talk to an upstream. The rest is the same for all and is
// done here: how a request goes from one upstream to the next, waits, gives up and is counted.
#pragma once

#include <functional>
#include <variant>

#include "gateway/request/accounting.hpp"
#include "gateway/request/pass.hpp"

namespace ravo::gateway {

struct TryNext {};  // the user's settings keep this request from the upstream
using Outcome = std::variant<Answered, Failed, TryNext>;

// Tries the upstreams of the route until one answers, or until it is time to tell the client why
// none does. Fails only when there is no upstream at all. `attempt` asks one upstream.
using AttemptFunction = net::Task<Outcome>(const ProxyRequest&, const Attempt&);
net::Task<core::Result<Reply>> try_upstreams(const ProxyRequest& request, AttemptFunction& attempt);

// When a failure is about the key, the attempt gets the next key of its pool. Returns whether there
// is one.
bool take_next_key(const ProxyRequest& request, Attempt& attempt, const Failed& failed);

// Ends a request that no upstream answered. Most clients get a notice that the user can read. In
// two cases the client gets a refusal instead. When a conversation is too long, the refusal tells
// the agent to shorten it. When an agent asked for a summary, it would take the notice for the
// summary.
Reply give_up(const ProxyRequest& request, const policy::Notice& notice, policy::Failure failure);

}  // namespace ravo::gateway
