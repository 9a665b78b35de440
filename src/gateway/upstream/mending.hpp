// Asking an upstream again when its refusal names what it would have otherwise.
#pragma once

#include <functional>
#include <string>

#include "gateway/protocol/chat_way.hpp"
#include "gateway/upstream/upstream_call.hpp"

namespace ravo::gateway {

// One for each request to an upstream; both must outlive it.
class Mending {
public:
    Mending(const ProxyRequest& request, const Attempt& attempt)
        : request_(request), attempt_(attempt) {}

    // Whether to ask again, now that `rewrite` has written the request another way. It tells
    // whether that made a difference. The same refusal again is the answer.
    using Rewrite = std::function<bool(const protocol::ChatWay&)>;
    bool mend(const UpstreamAnswer& refused, const protocol::ChatWay& way, const Rewrite& rewrite);

private:
    const ProxyRequest& request_;
    const Attempt& attempt_;
    std::string latest_;  // refusal that was mended
    int count_ = 0;
};

}  // namespace ravo::gateway
