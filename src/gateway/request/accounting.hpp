// What is counted about requests: for the statistics, for the keys on both sides and for the
// members of strategy boxes.
//
// The proxy paths only say how an attempt ended. Which counts change then, and in which order, is
// decided here.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/token_usage.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/protocol/error_body.hpp"
#include "gateway/request/request.hpp"

namespace ravo::gateway {

// What an answer reports while it is read: its tokens, and that it broke off. The reports are kept
// back until it is certain that the client gets the answer.
class AnswerReport {
public:
    struct Listener {
        std::function<void(const core::TokenUsage&)> charge;
        std::function<void(const core::Error&)> note_break;
    };
    void add(const core::TokenUsage& usage);
    void break_off(const core::Error& error) const;
    // Hears what was reported so far and what is still to come.
    void tell(Listener listener);

private:
    core::TokenUsage waiting_;
    std::optional<Listener> listener_;
};
using ReportPtr = std::shared_ptr<AnswerReport>;

// The same bytes, with every token that they report in `report`. Counts that the upstream repeats
// are added once. Given the question, the log has an estimate when a whole answer reports nothing.
net::BodyPtr tap_answer(net::BodyPtr answer, std::string_view content_type, std::string request_id,
                        ReportPtr report, net::SharedText question);

// How an attempt ends that has an answer.
struct Answered {
    net::BodyPtr body;      // as the client gets it
    std::string_view mode;  // how it was served: "anthropic_native"
    ReportPtr report;
};
// How one ends that has none.
struct Failed {
    policy::FailureClass failure;
    std::string key_error{};      // what its key remembers; empty when nothing was wrong with that
    std::string member_error{};   // the same for the member of a strategy box
    protocol::Refusal refusal{};  // as the upstream said it
};

// A request with a key that the gateway knows.
void count_client(GatewayState& state, const Client& client, std::string_view request_id);
// A request that reached no upstream. `started` is empty when the client was refused.
void count_unserved(GatewayState& state, const Client& client, std::string path,
                    std::optional<core::SteadyTime> started = {});

// The attempt's upstream is asked now.
void count_asked(const ProxyRequest& request, const Attempt& attempt);
// It failed, but the attempt goes on with another key or in another protocol.
void count_key_error(const ProxyRequest& request, const Attempt& attempt, std::string_view error);

// The attempt has ended. `started` is when it began.
void count_answer(const ProxyRequest& request, const Attempt& attempt, core::SteadyTime started,
                  const Answered& answer);
void count_failure(const ProxyRequest& request, const Attempt& attempt, const Failed& failed);
// The client gets no answer. `last` is the upstream that was asked last, if any was.
void count_given_up(const ProxyRequest& request, const settings::ProviderConfig* last);

}  // namespace ravo::gateway
