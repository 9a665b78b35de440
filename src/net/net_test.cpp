#include <gtest/gtest.h>

#include "net/client.hpp"
#include "net/loop.hpp"
#include "net/server.hpp"

using namespace ravo;
using namespace ravo::net;
using namespace std::chrono_literals;

TEST(Net, AsksItself) {
    Loops loops;
    auto server = Server::listen(loops, "127.0.0.1", 0, [](Request request) -> Task<Response> {
                      auto text = co_await read_all(*request.body);
                      co_return text_response(200, "text/plain", request.path + *text);
                  }).value();
    const auto text = loops.run<std::string>([&]() -> Task<std::string> {
        Call call{"POST", "http://" + server->address() + "/echo?x", {}, "hello", {}};
        auto response = co_await send(std::move(call));
        auto text = co_await read_all(*response.value().body);
        co_return text.value();
    });
    EXPECT_EQ(text, "/echohello");
}
