// A request to one upstream, in the dialect that it takes.
//
// When the upstream refuses how the request is written, it is rewritten as the error message asks
// and sent again. The dialect that worked is remembered until the settings change.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "gateway/protocol/dialect.hpp"
#include "gateway/upstream/upstream_call.hpp"

namespace ravo::gateway {

class RewritingCall {
public:
    // May be called again for another answer. Fails when the key can't be sent.
    net::Task<core::Result<UpstreamAnswer>> send();

protected:
    // Each `endpoint` of an upstream has a dialect of its own. Request and attempt must outlive the
    // call.
    RewritingCall(const ProxyRequest& request, const Attempt& attempt, std::string_view endpoint,
                  protocol::Dialect usual);
    ~RewritingCall() = default;

    virtual std::string write(const protocol::Dialect& dialect) = 0;
    // Sends the text that was written last.
    virtual net::Task<core::Result<UpstreamAnswer>> send_once(net::SharedText body) = 0;
    // Another dialect for an upstream that doesn't know this endpoint.
    virtual std::optional<protocol::Dialect> other_endpoint(const UpstreamAnswer&) { return {}; }

    const ProxyRequest& request_;
    const Attempt& attempt_;
    protocol::Dialect dialect_;

private:
    bool rewrite(const protocol::Dialect& dialect);
    bool rewrite_after(const UpstreamAnswer& refused);

    const std::string_view endpoint_;
    const protocol::Dialect known_;  // before this call
    net::SharedText body_;
    std::string latest_refusal_;
    int rewrites_ = 0;
    bool was_trouble_ = false;  // low credit or a broken server: it passes, and teaches nothing
};

}  // namespace ravo::gateway
