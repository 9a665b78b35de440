// One HTTP request to one upstream, and what its answer means.
#pragma once

#include <string>
#include <string_view>

#include "gateway/request/accounting.hpp"
#include "gateway/upstream/forward.hpp"

namespace ravo::gateway {

// What the log says about the requests of one path.
struct CallTexts {
    std::string_view mode;  // "anthropic_native"
    std::string_view sending;
    std::string_view no_answer;
    std::string_view refused;
    std::string_view down = refused;  // the same from status 500 on
};

struct UpstreamCall {
    const CallTexts& texts;
    std::string method = "POST";
    std::string url;
    Credentials credentials = Credentials::Bearer;
    net::SharedText body;
    std::function<void()> accepted{};  // called when the upstream begins to answer
    bool is_conversation = true;       // no model answers with a web page, but a file may be one
};

struct UpstreamAnswer {
    int status = 0;          // 0: nothing came
    std::string error;       // the body of an error, or why nothing came
    bool untrusted = false;  // nothing came because of the upstream's certificate
    std::string retry_after;
    net::Response response;  // the body of a success is still to be read
    bool is_events = false;  // the body is an event stream, under any content type
    ReportPtr report;        // what it reports meanwhile
    std::string_view mode;   // how it was asked

    bool ok() const;  // the status is that of a success, and there is no error
    bool has_no_endpoint() const { return status == 404 || status == 405; }
    std::string failure() const;  // "HTTP 503 busy", or why nothing came
};

// Sends one request with the attempt's key and counts it for the key. An answer that breaks off
// before its first word is none. Fails when the key can't be sent.
net::Task<core::Result<UpstreamAnswer>> call_upstream(const ProxyRequest& request,
                                                      const Attempt& attempt, UpstreamCall call);

// What a failed answer means.
Failed failure_of(const ProxyRequest& request, const Attempt& attempt,
                  const UpstreamAnswer& answer);
// The same for an answer that broke off while it was read, or made no sense. Its key is not at
// fault.
Failed broken_answer(const ProxyRequest& request, const Attempt& attempt, const core::Error& error,
                     const policy::FailureClass& meaning = policy::kNoAnswer);

}  // namespace ravo::gateway
