// How a client request goes through its upstreams.
//
// The three protocols differ in how they talk to an upstream. How a request goes from one upstream
// to the next, waits, gives up and is counted is the same for all, and stands here.
#pragma once

#include <functional>
#include <variant>

#include "gateway/request/accounting.hpp"
#include "gateway/request/pass.hpp"

namespace ravo::gateway {

struct TryNext {};  // this upstream answered, but not usefully: nothing failed
using Outcome = std::variant<Answered, Failed, TryNext>;

// Where the paths differ.
struct PassRules {
    bool opens_circuits = false;      // an upstream that refuses its key rests
    bool waits_for_circuits = false;  // when all of them rest, the request waits for the first
    bool each_alone = false;  // each provider has its own limit on answers without tool calls
};

// Tries the upstreams of the route until one answers, or until it is time to tell the client why
// none does. Fails only when there is no upstream at all or `attempt` fails.
using AttemptFunction = std::function<net::Task<core::Result<Outcome>>(const Attempt&)>;
net::Task<core::Result<Reply>> try_upstreams(const ProxyRequest& request, PassRules rules,
                                             const AttemptFunction& attempt);

// Ends a request that no upstream answered. Most clients get a notice for the user to read. Two
// failures are passed on as refusals: agents shorten a conversation when they learn that it is too
// long, and an agent that asked for a summary would take the notice for one.
Reply give_up(const ProxyRequest& request, policy::NoticeKind kind, protocol::Refusal refusal);

}  // namespace ravo::gateway
