// Sends one HTTP request to one upstream, and finds out what its answer means.
#pragma once

#include <string>
#include <string_view>

#include "gateway/request/accounting.hpp"
#include "gateway/upstream/forward.hpp"

namespace ravo::gateway {

// The log's texts for one kind of request.
struct CallTexts {
    std::string_view mode;  // such as "anthropic_native"
    std::string_view sending;
    std::string_view no_answer;
    std::string_view refused;
    std::string_view down = refused;  // for refusals with status 500 or higher
};

struct UpstreamCall {
    const CallTexts& texts;
    std::string method = "POST";
    std::string url;
    Credentials credentials = Credentials::Bearer;
    net::SharedText body;
    std::function<void()> accepted{};  // called when the upstream begins to answer
    bool is_conversation = true;       // false for files and lists, which may be web pages
};

struct UpstreamAnswer {
    std::optional<policy::Failure> failure{};
    net::Response response{};  // the body of a successful answer has not been read yet
    bool is_events = false;    // the body is an event stream, under any content type
    ReportPtr report{};        // gets the answer's tokens while it is read
    std::string_view mode{};   // from CallTexts

    bool ok() const { return !failure; }
};

// Sends one request with the attempt's key, and counts it for that key. An answer that breaks off
// before its first word is a failure.
net::Task<UpstreamAnswer> call_upstream(const ProxyRequest& request, const Attempt& attempt,
                                        UpstreamCall call);

// Returns the failure of an answer that broke off or made no sense later.
policy::Failure broken_answer(const ProxyRequest& request, const Attempt& attempt,
                              const core::Error& error);

}  // namespace ravo::gateway
