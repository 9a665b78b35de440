// What is counted about requests: for the statistics, for the keys on both sides and for the
// members of strategy boxes.
//
// The proxy paths say how an attempt ended; what that means to all these counts, and the order in
// which they want to hear of it, stands here alone.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/token_usage.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/request.hpp"

namespace ravo::gateway {

// The tokens that an answer reports while it is read. Nobody is charged before it is certain that
// the client gets the answer.
class AnswerUsage {
public:
    using Charge = std::function<void(const core::TokenUsage&)>;

    void add(const core::TokenUsage& usage);
    // For what was reported so far and for what is still to come.
    void charge_to(Charge charge);

private:
    core::TokenUsage waiting_;
    Charge charge_;
};
using UsagePtr = std::shared_ptr<AnswerUsage>;

// The same bytes, with `usage` told of every token that they report. Whatever the upstream repeats
// is counted once.
net::BodyPtr tap_usage(net::BodyPtr body, std::string_view content_type, std::string request_id,
                       UsagePtr usage);

// How an attempt ends that has an answer.
struct Answered {
    net::BodyPtr body;      // as the client gets it
    std::string_view mode;  // how it was served: "anthropic_native"
    UsagePtr usage;
};
// How one ends that has none.
struct Failed {
    policy::FailureClass failure;
    std::string key_error{};     // what its key remembers; empty when nothing was wrong with that
    std::string member_error{};  // the same for the member of a strategy box

    // Whether the other upstreams of this pass are asked, whatever the failure means.
    enum class Then { AsItMeans, EndPass, AskNext } then = Then::AsItMeans;
};

// A request with a key that the gateway knows.
void count_client(GatewayState& state, const Client& client, std::string_view request_id);
// A request that never had an upstream. One that was refused has no start.
void count_unserved(GatewayState& state, const Client& client, std::string path,
                    std::optional<core::SteadyTime> started = {});

// An upstream is asked with the attempt's key, which may do for one way of asking and not for
// another.
void count_asked(const ProxyRequest& request, const Attempt& attempt);
void count_key_error(const ProxyRequest& request, const Attempt& attempt, std::string_view error);

// How the attempt ended that started then.
void count_answer(const ProxyRequest& request, const Attempt& attempt, core::SteadyTime started,
                  const Answered& answer);
void count_failure(const ProxyRequest& request, const Attempt& attempt, const Failed& failed);
// The client gets no answer. `last` is the upstream that was asked last, if any was.
void count_given_up(const ProxyRequest& request, const settings::ProviderConfig* last);

}  // namespace ravo::gateway
