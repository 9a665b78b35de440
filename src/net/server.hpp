// An HTTP/1.1 server on the loops. The gateway and the web console use it.
//
// It sends the head of an answer first, and the body piece by piece. When the client leaves, the
// body is destroyed at once, even if it is waiting. Request bodies may have any size.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "core/error.hpp"
#include "net/http.hpp"
#include "net/loop.hpp"

namespace ravo::net {

// What clients may do before the server closes their connection. Answers have no time limit.
struct ServerLimits {
    std::chrono::nanoseconds head = std::chrono::seconds(30);  // for a request's head
    // How long a client may send nothing, between requests or in the middle of a body.
    std::chrono::nanoseconds silence = std::chrono::minutes(5);
    // With more connections than this, the server closes those that have no request. 0 means half
    // of the files that this program may open, because every answer also needs a connection to an
    // upstream.
    std::size_t connections = 0;
};

class Server {
public:
    // Starts a server. `host` is an IP address or a name of this machine. Port 0 means any free
    // port. A failure has the error code of the system.
    static core::Result<std::unique_ptr<Server>> listen(Loops& loops, const std::string& host,
                                                        std::uint16_t port, Handler handler,
                                                        ServerLimits limits = {});
    // Closes all connections. Don't call it in a handler, because a request can't wait for its own
    // end.
    ~Server();

    std::uint16_t port() const { return port_; }
    const std::string& address() const { return address_; }  // such as "127.0.0.1:8787"

    // Stops accepting connections. The port is free when this returns. Open connections may finish
    // their answer, for `longest` at most. When the last one has closed, `drained` is called on a
    // loop.
    void stop(std::function<void()> drained = {},
              std::chrono::nanoseconds longest = std::chrono::minutes(30));
    // Closes the connections of other machines, even in the middle of an answer. Accepts no more
    // connections.
    void close_remote();

private:
    struct State;
    explicit Server(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
    std::uint16_t port_ = 0;
    std::string address_;
};

}  // namespace ravo::net
