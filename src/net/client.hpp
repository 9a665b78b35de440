// Calls to upstreams, from any task on a loop.
//
// Connections are kept and reused by the loop. Nothing is added to a request that the caller did
// not ask for, redirects are not followed, and answers come as they were sent, still compressed
// if the upstream compressed them. Loopback addresses are never reached through a proxy.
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
    bool direct = false;  // past every proxy: for servers of ours, even at another address
};

inline constexpr std::errc kUntrusted = std::errc::permission_denied;

// Comes back with the head of the answer; the rest follows through its body. Dropping the task or
// the body closes the exchange. Failures carry a code that tells them apart:
//   std::errc::timed_out           no answer in time
//   std::errc::connection_refused  no connection: name, network, TLS or the server itself
//   kUntrusted                     the server's certificate is not trusted
//   std::errc::connection_aborted  the server hung up before it said anything
//   std::errc::connection_reset    the connection broke off, or what came was no HTTP
//   std::errc::invalid_argument    the call itself can't be sent (address, header value)
Task<core::Result<Response>> send(Call call);

}  // namespace ravo::net
