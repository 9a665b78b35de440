#include "gateway/routes.hpp"

#include "gateway/endpoints.hpp"
#include "gateway/entry.hpp"
#include "gateway/protocol/error_body.hpp"
#include "net/layers.hpp"
#include "net/router.hpp"

namespace ravo::gateway {
namespace {

constexpr const char* kTrafficPath = "/v1/_ravo/traffic";

// Only clients that may use the gateway get its list of models and its rules. Colleagues don't see
// who else uses it.
net::Handler guard_own_endpoints(GatewayState& state, net::Handler inner) {
    return [&state, inner = std::move(inner)](net::Request request) {
        const bool guarded = request.path == "/v1/models" || request.path.starts_with("/v1/_ravo/");
        if (!guarded) return inner(std::move(request));
        const Admission admission = admit(state, request);
        if (!admission.admitted) return net::at_once(protocol::json_error(401, kRefusedText));
        if (request.path == kTrafficPath && is_colleague(admission, request))
            return net::at_once(protocol::json_error(403, kOnlyQuestionsText));
        return inner(std::move(request));
    };
}

}  // namespace

net::Handler routes(GatewayState& state) {
    net::Router router;
    const auto add = [&](std::string method, std::string path, auto endpoint) {
        router.add(std::move(method), std::move(path),
                   [&state, endpoint](net::Request) { return net::at_once(endpoint(state)); });
    };
    add("GET", "/health", health);
    add("GET", "/v1/models", models);
    add("GET", kTrafficPath, traffic_endpoint);
    add("GET", "/v1/_ravo/workspace-rules", workspace_rules_preview);
    router.add("POST", "/v1/_ravo/notify", [&state](net::Request request) {
        return notify_endpoint(state, std::move(request));
    });
    router.add("POST", "/v1/messages", [&state](net::Request request) {
        return enter_messages(state, std::move(request));
    });
    // Every model counts tokens differently. Clients that get 404 estimate the number by
    // themselves. If this request was relayed like others, Anthropic would get the key in the wrong
    // header and refuse it. Then the provider would rest.
    router.add("POST", "/v1/messages/count_tokens", [](net::Request) {
        return net::at_once(protocol::messages_error(404, "网关不统计 token，请由客户端估算"));
    });
    router.otherwise([&state](net::Request request) {
        return request.path == "/" ? net::at_once(net::Response(404))
                                   : enter_openai(state, std::move(request));
    });
    router.wrap(
        [&state](net::Handler inner) { return guard_own_endpoints(state, std::move(inner)); });
    // Pages of any site may send requests. Their key decides whether they get an answer.
    router.wrap(net::allow_any_origin);
    router.wrap(net::log_requests);
    return router.handler();
}

}  // namespace ravo::gateway
