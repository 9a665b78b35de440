// One client request on its way through the upstreams.
//
// The three proxy paths differ in how they talk to an upstream; how a request goes from one to the
// next, waits, gives up and is counted is the same for all of them and stands here.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "gateway/forward.hpp"
#include "gateway/pass.hpp"
#include "gateway/protocol/notice.hpp"
#include "gateway/protocol/request_body.hpp"
#include "gateway/state.hpp"
#include "gateway/upstreams.hpp"

namespace ravo::gateway {

struct ProxyRequest {
    GatewayState& state;
    settings::ConfigSnapshot config;
    protocol::ClientProtocol protocol;
    std::string method;
    std::string path;   // without the slash in front
    std::string query;  // "?" and what follows, or empty
    net::Headers headers;
    protocol::RequestBody body;
    std::string client_name;  // of the program that asks
    std::optional<InboundTarget> client;
    std::string request_id;
    bool workspace_rules = false;  // the user's rules are in the body

    // What follows from the above.
    std::string model{};  // as the client calls it
    bool wants_stream = false;
    bool declares_tools = false;
    bool is_codex = false;
    policy::RuleEffects effects{};
    Route route{};
    core::SteadyTime started{};
};

std::uint64_t milliseconds_since(const core::Clock& clock, core::SteadyTime start);

// The rest of a request's record, from its body and the settings.
void prepare(ProxyRequest& request);

// For OpenAI requests without a limit of their own. Codex sets none, and some upstreams then cut
// its answers short.
std::optional<std::uint64_t> default_max_tokens(const ProxyRequest& request);

// How an attempt ends. Of an answer only the body is left to send.
struct Failed {
    policy::FailureClass failure;
    bool ends_pass = false;  // the other upstreams of this pass are not asked
};
struct TryNext {};  // this upstream answered, but not usefully: nothing failed
using Outcome = std::variant<net::BodyPtr, Failed, TryNext>;

// Where the paths differ.
struct PassRules {
    bool opens_circuits = false;      // an upstream that refuses its key rests
    bool waits_for_circuits = false;  // when all of them rest, the request waits for the first
    bool each_alone = false;          // each provider has its own patience for missing tool calls
};

// Tries the upstreams of the route until one answers, or until it is time to tell the client why
// none does. Fails only when there is no upstream at all or `attempt` fails.
using AttemptFunction = std::function<net::Task<core::Result<Outcome>>(const Attempt&)>;
net::Task<core::Result<net::BodyPtr>> try_upstreams(const ProxyRequest& request, PassRules rules,
                                                    const AttemptFunction& attempt);

// What the log says about the requests of one path.
struct CallTexts {
    std::string_view mode;  // "anthropic_native"
    std::string_view sending;
    std::string_view no_answer;
    std::string_view refused;
};

struct UpstreamCall {
    const CallTexts& texts;
    std::string method = "POST";
    std::string url;
    Credentials credentials = Credentials::Bearer;
    net::SharedText body;
};

// What an upstream said to one request.
struct UpstreamAnswer {
    int status = 0;     // 0: nothing
    std::string error;  // the body of an error, or why nothing came
    std::string retry_after;
    net::Response response;  // of a success; its body is still to be read

    bool ok() const { return status >= 200 && status < 300; }
    std::string failure() const;  // "HTTP 503 busy", or why nothing came
};

// Sends one request with the attempt's key and counts it for the key. Fails when the key can't be
// sent.
net::Task<core::Result<UpstreamAnswer>> ask_upstream(const ProxyRequest& request,
                                                     const Attempt& attempt, UpstreamCall call);

// What a failed answer means. Notes it for the key and for the member of a strategy box, which
// remembers the meaning unless there is a `member_error`.
Failed note_failure(const ProxyRequest& request, const Attempt& attempt,
                    const UpstreamAnswer& answer, std::string_view member_error = {});
// For the key alone: the same upstream is asked again in another way.
void note_key_error(const ProxyRequest& request, const Attempt& attempt,
                    const UpstreamAnswer& answer);
// For the member alone: nothing was wrong with the key, or nothing was sent with it.
void note_member_failure(const ProxyRequest& request, const Attempt& attempt,
                         std::string_view error);
// The same for an answer that broke off while it was read, or made no sense.
Failed note_broken_answer(const ProxyRequest& request, const Attempt& attempt,
                          const core::Error& error,
                          const policy::FailureClass& meaning = policy::kNoAnswer);

// The upstream's answer goes to the client: closes its circuit and records the hit.
void note_success(const ProxyRequest& request, const Attempt& attempt, std::string_view mode,
                  core::SteadyTime attempt_started);

// Charges what an answer reports to the statistics, the upstream key and the client's key: while
// it is read, or all at once. Come to note_success first, which makes the client known.
net::BodyPtr charge(const ProxyRequest& request, const Attempt& attempt, net::BodyPtr answer);
void charge(const ProxyRequest& request, const Attempt& attempt, std::string_view answer);

net::BodyPtr notice(const ProxyRequest& request, policy::NoticeKind kind);

}  // namespace ravo::gateway
