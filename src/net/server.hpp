// An HTTP/1.1 server on the loops: the gateway's listener and the web console.
//
// Heads go out first, bodies while they are produced; a client that leaves ends the body that was
// made for it, also while that body waits. Request bodies may have any size.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "core/error.hpp"
#include "net/http.hpp"
#include "net/loop.hpp"

namespace ravo::net {

// What a server puts up with. Answers may take as long as they like.
struct ServerLimits {
    std::chrono::nanoseconds head = std::chrono::seconds(30);  // from its first byte to its last
    // How long a client may send nothing between requests, or in the middle of a body.
    std::chrono::nanoseconds silence = std::chrono::minutes(5);
    // With more connections than these, those without a request make room for others. 0 stands for
    // half of the files that this program may open: every answer needs a connection upstream, too.
    std::size_t connections = 0;
};

class Server {
public:
    // Binds and listens at once. `host` is an IP address or a name of this machine; port 0 takes
    // any free one. Failures carry the system's code.
    static core::Result<std::unique_ptr<Server>> listen(Loops& loops, const std::string& host,
                                                        std::uint16_t port, Handler handler,
                                                        ServerLimits limits = {});
    // Closes what is still open. Not for its own handlers: a request can't end itself.
    ~Server();

    std::uint16_t port() const { return port_; }
    const std::string& address() const { return address_; }  // "127.0.0.1:8787"

    // Takes no more connections, and has given its port back when it returns. Connections that are
    // open finish the answer they are in; what has no end is ended after `longest`. `drained` is
    // called on a loop when the last one has closed.
    void stop(std::function<void()> drained = {},
              std::chrono::nanoseconds longest = std::chrono::minutes(30));
    // Ends the connections of other machines, also in the middle of an answer, and takes no more.
    void close_remote();

private:
    struct State;
    explicit Server(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
    std::uint16_t port_ = 0;
    std::string address_;
};

}  // namespace ravo::net
