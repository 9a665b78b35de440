#include <gtest/gtest.h>

#include "net/client.hpp"
#include "net/loop.hpp"
#include "net/server.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace ravo::net;
using namespace std::chrono_literals;

TEST(Net, AsksItself) {
    Loops loops;
    ScriptedUpstream upstream;
    upstream.answers({{503}, {200, "yes"}, Answer::events({"data: 1\n\n", "data: 2\n\n"})});
    auto server =
        Server::listen(loops, "127.0.0.1", 0, [&](Request request) -> Task<Response> {
            auto text = co_await read_all(*request.body);
            Call call{"POST", upstream.url(request.path + request.query), {}, text.value(), {}};
            auto response = co_await send(std::move(call));
            co_return std::move(*response);
        }).value();
    EXPECT_EQ(ask(server->port(), "GET", "/x?y").status(), 503);
    EXPECT_EQ(ask(server->port(), "GET", "/x?y").body, "yes");
    EXPECT_EQ(ask(server->port(), "POST", "/x?y", {}, "hello").body, "data: 1\n\ndata: 2\n\n");
    EXPECT_EQ(upstream.requests()[2].body, "hello");
    EXPECT_EQ(upstream.requests()[2].path, "/x");
    EXPECT_EQ(upstream.requests()[2].query, "?y");
}
