// Sends requests to upstreams, from any task on a loop.
//
// The loop keeps connections open and uses them again. A request is sent exactly as the caller
// wrote it. Redirects are not followed. Some servers compress without being asked: their answers
// are unpacked. A proxy is never used for loopback addresses.
#pragma once

#include <chrono>
#include <optional>

#include "net/http.hpp"

namespace ravo::net {

struct Call {
    Call() = default;
    Call(std::string method, std::string url, Headers headers = {}, std::string body = {},
         std::optional<std::chrono::milliseconds> time_limit = {})
        : method(std::move(method)),
          url(std::move(url)),
          headers(std::move(headers)),
          body(share(std::move(body))),
          time_limit(time_limit) {}

    std::string method = "GET";
    std::string url;
    Headers headers;
    SharedText body = share({});
    std::optional<std::chrono::milliseconds> time_limit;  // for the whole exchange
    std::optional<std::chrono::seconds> silence_limit;    // for the time without a byte
    bool direct = false;   // uses no proxy; for our own servers, which may be on another machine
    bool as_sent = false;  // leaves the answer packed; for files that are compressed themselves
};

inline constexpr std::errc kUntrusted = std::errc::permission_denied;

// Sends the request and returns when the head of the answer has arrived. The rest comes through the
// answer's body. Destroying the task or the body closes the exchange. The error's code tells
// failures apart:
//   std::errc::timed_out           no answer in time
//   std::errc::connection_refused  no connection: wrong name, no network, no server, or TLS failed
//   kUntrusted                     the server's certificate is not trusted
//   std::errc::connection_aborted  the server closed the connection without an answer
//   std::errc::connection_reset    the connection broke, or the answer was not HTTP
//   std::errc::invalid_argument    the call is invalid: its address or the value of a header
Task<core::Result<Response>> send(Call call);

}  // namespace ravo::net
