#include "net/curl_loop.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "net/client.hpp"
#include "net/loop_parts.hpp"
#include "net/server.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace ravo::net;

namespace {

// libcurl closes a socket that was never connected without telling the loop. The system then gives
// the same number to the next socket.
TEST(CurlLoop, ADroppedCallLeavesTheNextOwnerOfItsNumberAlone) {
    Loops one(1);
    const Handler handler = [](Request) { return at_once(text_response(200, "text/plain", "hi")); };
    const auto server = Server::listen(one, "127.0.0.1", 0, handler).value();
    const ClosedPort closed;
    const int client_number = open("/dev/null", O_RDONLY | O_CLOEXEC);
    one.run([&]() -> Task<void> {
        const Job<core::Result<Response>> call(
            send({"GET", "http://127.0.0.1:" + std::to_string(closed.port())}));
        EXPECT_FALSE(call.done());
        co_return;
    });
    close(client_number);

    auto client = Wire::to(server->port());
    const std::string request = "GET / HTTP/1.1\r\n\r\n";
    client.send(request);
    EXPECT_EQ(client.read_message().body, "hi");
    one.run([]() -> Task<void> {
        Loop::current().parts().curl.close();
        co_return;
    });
    client.send(request);
    EXPECT_EQ(client.read_message().body, "hi");
}

}  // namespace
