#include "net/server.hpp"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <atomic>
#include <future>
#include <map>
#include <random>

#include "core/testing.hpp"
#include "net/client.hpp"
#include "net/layers.hpp"
#include "net/router.hpp"
#include "net/testing.hpp"
#include "platform/lan.hpp"

using namespace ravo;
using namespace ravo::net;
using namespace std::chrono_literals;
using core::Result;

namespace {

// Counts the bodies that exist. In the gateway, each body keeps an upstream busy.
class Counted : public Body {
public:
    // The counter is kept by reference, so it must outlive the body. It is atomic because bodies
    // come and go on the loops while the test reads it.
    Counted(std::atomic<int>& alive, BodyPtr body) : alive_(alive), body_(std::move(body)) {
        ++alive_;
    }
    ~Counted() override { --alive_; }
    Task<Result<std::string>> next() override { return body_->next(); }
    // Passing the length on matters: without it, the server would treat a body of known size as
    // one of unknown size.
    std::optional<std::uint64_t> length() const override { return body_->length(); }

private:
    std::atomic<int>& alive_;
    BodyPtr body_;
};

// A body whose pieces come from a function.
class Made : public Body {
public:
    explicit Made(std::function<Task<Result<std::string>>()> make) : make_(std::move(make)) {}
    // An empty piece ends the body, and an error breaks it off. `length` isn't overridden, so the
    // server can't announce a size: it sends chunks to an HTTP/1.1 client, and to an HTTP/1.0
    // client the plain bytes until it closes the connection.
    Task<Result<std::string>> next() override { return make_(); }

private:
    // The function must live as long as the body. A lambda that is a coroutine reads its captures,
    // such as the counter `n` in the tests below, from the lambda object itself, also after it was
    // suspended.
    std::function<Task<Result<std::string>>()> make_;
};

BodyPtr made(std::function<Task<Result<std::string>>()> make) {
    return std::make_unique<Made>(std::move(make));
}

// One hour is longer than the tests wait, so in practice such a body goes away by being destroyed,
// not by reaching its end.
BodyPtr waiting_for_ever() {
    return made([]() -> Task<Result<std::string>> {
        co_await sleep(1h);
        co_return "";
    });
}

class NetServer : public testing::Test {
protected:
    // A test may call this more than once. Each call ends the previous server and its loops, so
    // the port from an earlier call is then of no use.
    std::uint16_t serve(Handler handler, unsigned loop_count = 2) {
        // The old server must go first, because `emplace` destroys the loops that it runs on.
        server.reset();
        loops.emplace(loop_count);
        server = Server::listen(*loops, "127.0.0.1", 0, std::move(handler)).value();
        return server->port();
    }
    // Passes requests to the scripted upstream, and its answers to the client.
    Handler relay() {
        return [this](Request request) -> Task<Response> {
            // The whole request body is read before the upstream is called, so a damaged one gives
            // 400 and the upstream never hears of it.
            auto body = co_await read_all(*request.body);
            if (!body) co_return Response(400);
            Call call(request.method, upstream.url(request.path), {}, std::move(*body));
            auto response = co_await send(std::move(call));
            // This covers failures before the upstream's answer has begun. A later failure shows
            // up in the body, when status 200 has already been passed on.
            if (!response) co_return text_response(502, "text/plain", response.error().chain());
            response->body = std::make_unique<Counted>(alive, std::move(response->body));
            co_return std::move(*response);
        };
    }

    // The order of these members matters, because they are destroyed from the last to the first:
    // the server before its loops, and both before `alive`, which dying bodies still count down,
    // and the upstream.
    ScriptedUpstream upstream;
    std::atomic<int> alive = 0;
    std::optional<Loops> loops;
    std::unique_ptr<Server> server;
};

// Joins the parts of the request without separators, so a test sees in one text what the server
// understood. POST to /c with the body "hi" gives "POST/chi", which has 8 bytes. A body that can't
// be read gives 400 with the reason.
Task<Response> echo(Request request) {
    auto body = co_await read_all(*request.body);
    if (!body) co_return text_response(400, "text/plain", body.error().message);
    co_return text_response(200, "text/plain",
                            request.method + request.path + request.query + *body);
}

// Removes the date lines, which differ from run to run. It loops because one connection may carry
// several answers. The 2 takes the line's "\r\n" along. The search covers bodies too, so an
// expected body must not contain "date: ".
std::string without_date(std::string answer) {
    for (std::size_t at; (at = answer.find("date: ")) != answer.npos;)
        answer.erase(at, answer.find("\r\n", at) + 2 - at);
    return answer;
}

// Each case has the bytes that a client sends, and all bytes that it gets until the connection
// closes.
TEST_F(NetServer, SpeaksHttp) {
    const auto port = serve([](Request request) -> Task<Response> {
        // The client must get the general text "internal error" with status 500, and not the
        // message of the exception.
        if (request.path == "/throws") throw std::runtime_error("no luck");
        if (request.path == "/empty") co_return Response(204);
        // The handler itself asks for the end of the connection. The case for this path sends a
        // second request, which must stay unanswered.
        if (request.path == "/bye") co_return Response(204, {{"connection", "close"}});
        if (request.path == "/stream")
            co_return Response(200, {}, made([n = 0]() mutable -> Task<Result<std::string>> {
                                   // `n` counts the calls: the first two give "piece1" and
                                   // "piece2", of 6 bytes each, and the third gives the empty
                                   // piece that ends the body.
                                   co_return ++n > 2 ? "" : "piece" + std::to_string(n);
                               }));
        if (request.path == "/breaks")
            co_return Response(200, {}, made([n = 0]() mutable -> Task<Result<std::string>> {
                                   // The head and one piece are already sent when this error
                                   // comes, so the status can't change. The server leaves out the
                                   // final chunk of size 0 and closes, which tells the client that
                                   // the answer is incomplete.
                                   if (++n > 1) co_return core::Error{"broken"};
                                   co_return "piece";
                               }));
        Response response = co_await echo(std::move(request));
        co_return response;
    });
    const std::string text = "HTTP/1.1 200 OK\r\ncontent-type: text/plain\r\n";
    const std::string closing = "HTTP/1.1 400 Bad Request\r\ncontent-type: text/plain\r\n";
    // Asks the server to close after this request. Otherwise `read_to_end` would wait on a
    // connection that stays open. The empty line that ends the head is missing here, so that a
    // case can add more headers.
    const std::string last = " HTTP/1.1\r\nconnection: close\r\n";
    // Some cases need a second look. In the chunked one, the extension ";x=y" and the trailer are
    // dropped, and "POST/" with "hi" and " ho" makes 10 bytes. HEAD announces the 6 bytes of
    // "HEAD/x" but sends none. For the unread body, only 4 of 9 bytes came, so the connection
    // closes: the rest would otherwise stand where the next request begins.
    const struct {
        const char* name;
        std::string request, answer;
    } cases[] = {
        {"requests in a row, sent at once",
         "GET /a?b HTTP/1.1\r\n\r\nPOST /c HTTP/1.1\r\ncontent-length: 2\r\n\r\nhi\r\nGET /d" +
             last + "\r\n",
         text + "content-length: 7\r\n\r\nGET/a?b" + text + "content-length: 8\r\n\r\nPOST/chi" +
             text + "content-length: 5\r\nconnection: close\r\n\r\nGET/d"},
        {"a chunked body with a trailer",
         "POST /" + last +
             "transfer-encoding: chunked\r\n\r\n2;x=y\r\nhi\r\n3\r\n ho\r\n0\r\nx: y\r\n\r\n",
         text + "content-length: 10\r\nconnection: close\r\n\r\nPOST/hi ho"},
        {"HEAD", "HEAD /x" + last + "\r\n",
         text + "content-length: 6\r\nconnection: close\r\n\r\n"},
        {"no content", "GET /empty" + last + "\r\n",
         "HTTP/1.1 204 No Content\r\nconnection: close\r\n\r\n"},
        {"an answer that is to be the last", "GET /bye HTTP/1.1\r\n\r\nGET / HTTP/1.1\r\n\r\n",
         "HTTP/1.1 204 No Content\r\nconnection: close\r\n\r\n"},
        {"a body of unknown length", "GET /stream" + last + "\r\n",
         "HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\nconnection: close\r\n\r\n"
         "6\r\npiece1\r\n6\r\npiece2\r\n0\r\n\r\n"},
        {"the same for an old client", "GET /stream HTTP/1.0\r\n\r\n",
         "HTTP/1.1 200 OK\r\nconnection: close\r\n\r\npiece1piece2"},
        {"an old client that stays",
         "GET /x HTTP/1.0\r\nconnection: keep-alive\r\n\r\nGET /y HTTP/1.0\r\n\r\n",
         text + "content-length: 5\r\nconnection: keep-alive\r\n\r\nGET/x" + text +
             "content-length: 5\r\nconnection: close\r\n\r\nGET/y"},
        {"a broken body has no end", "GET /breaks HTTP/1.1\r\n\r\n",
         "HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n5\r\npiece\r\n"},
        {"a whole address as target", "GET http://host/x?y" + last + "\r\n",
         text + "content-length: 7\r\nconnection: close\r\n\r\nGET/x?y"},
        {"a handler that throws", "GET /throws" + last + "\r\n",
         "HTTP/1.1 500 Internal Server Error\r\ncontent-type: text/plain\r\ncontent-length: 15\r\n"
         "connection: close\r\n\r\ninternal error\n"},
        {"an unread body", "POST /empty HTTP/1.1\r\ncontent-length: 9\r\n\r\nhalf",
         "HTTP/1.1 204 No Content\r\nconnection: close\r\n\r\n"},
        {"no HTTP", "hello\r\n\r\n",
         closing + "content-length: 11\r\nconnection: close\r\n\r\nbad method\n"},
        {"two lengths",
         "POST / HTTP/1.1\r\ncontent-length: 1\r\ntransfer-encoding: chunked\r\n\r\n",
         closing + "content-length: 22\r\nconnection: close\r\n\r\nbad Transfer-Encoding\n"},
        {"an encoding that hides the length",
         "POST / HTTP/1.1\r\ntransfer-encoding: chunked, gzip\r\n\r\n",
         closing + "content-length: 22\r\nconnection: close\r\n\r\nbad Transfer-Encoding\n"},
        {"a damaged body", "POST / HTTP/1.1\r\ntransfer-encoding: chunked\r\n\r\nxyz\r\n",
         closing + "content-length: 22\r\nconnection: close\r\n\r\nmalformed request body"},
        {"a path that leads elsewhere", "GET /v1/files/%2e.%2Fadmin" + last + "\r\n",
         closing + "content-length: 11\r\nconnection: close\r\n\r\nbad target\n"},
        {"a path that leads elsewhere on some servers",
         "GET /v1/models/..;a=b/files" + last + "\r\n",
         closing + "content-length: 11\r\nconnection: close\r\n\r\nbad target\n"},
        {"a tunnel", "connect /v1" + last + "\r\n",
         closing + "content-length: 11\r\nconnection: close\r\n\r\nbad method\n"},
        {"an endless head", "GET / HTTP/1.1\r\nx: " + std::string(70'000, 'x'),
         "HTTP/1.1 431 Request Header Fields Too Large\r\ncontent-type: text/plain\r\n"
         "content-length: 22\r\nconnection: close\r\n\r\nheader limit exceeded\n"},
    };
    for (const auto& c : cases) {
        auto client = Wire::to(port);
        client.send(c.request);
        // This returns when the server has closed the connection, so each case also checks that it
        // does close.
        EXPECT_EQ(without_date(client.read_to_end()), c.answer) << c.name;
    }
    // After all the malformed input, the server must still answer an ordinary request.
    EXPECT_EQ(ask(port, "GET", "/still").body, "GET/still");
}

TEST_F(NetServer, AnEmptyLineMayComeInHalves) {
    // With a single loop, the answer to the other request proves that this loop has run since the
    // "\r" was sent. With two loops, the "\r" could still be unread on the other one.
    const auto port = serve(echo, 1);
    auto client = Wire::to(port);
    client.send("\r");
    EXPECT_EQ(ask(port, "GET", "/other").body, "GET/other");  // by now the loop has seen it
    client.send("\nGET /a HTTP/1.1\r\n\r\n");
    EXPECT_EQ(client.read_message().body, "GET/a");
}

TEST_F(NetServer, AsksForABodyThatIsWithheld) {
    const auto port = serve(echo);
    auto client = Wire::to(port);
    // The client holds back its 2 bytes until the interim answer comes. A server that silently
    // waited for the body would leave both sides waiting.
    client.send("POST / HTTP/1.1\r\nexpect: 100-continue\r\ncontent-length: 2\r\n\r\n");
    EXPECT_EQ(client.read_until("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    client.send("hi");
    EXPECT_EQ(client.read_message().body, "POST/hi");
}

TEST_F(NetServer, TakesAndGivesBodiesOfAnySize) {
    const auto port = serve(relay());
    const auto big = long_text(5'000'000);
    upstream.answers(
        [](const ScriptedUpstream::Request& request) { return Answer{.body = request.body}; });
    // The text goes to the upstream and back through `relay`. EXPECT_EQ would print both copies of
    // five million bytes on a failure.
    EXPECT_TRUE(ask(port, "POST", "/", {}, big).body == big);
}

// With few requests, one loop answers them all. So the next request finds an open connection to its
// upstream.
TEST_F(NetServer, FewRequestsShareALoopAndManyUseAll) {
    constexpr int kClients = 32, kLoops = 3;
    // Handlers on several loops write here at the same time, so the map needs a guard.
    core::Guarded<std::map<Loop*, int>> waiting;
    std::atomic<bool> go_on = false;
    const auto port = serve(
        [&](Request request) -> Task<Response> {
            Loop* const loop = &Loop::current();
            if (request.path == "/wait") {
                waiting.write([&](auto& waiting) { ++waiting[loop]; });
                while (!go_on) co_await sleep(1ms);
            }
            // The loop's address is the answer, so a client can compare which loop has served it.
            co_return text_response(200, "", std::to_string(std::uintptr_t(loop)));
        },
        kLoops);
    const std::string shared = ask(port, "GET", "/").body;
    for (int i = 0; i < kLoops; ++i) EXPECT_EQ(ask(port, "GET", "/").body, shared);

    std::vector<std::unique_ptr<Wire>> clients;
    for (int i = 0; i < kClients; ++i) clients.emplace_back(new Wire(Wire::to(port)));
    // Every client sends the first part before any sends the second. So all connections are open
    // at once, and each head arrives in two pieces.
    for (const char* part : {"GET /wa", "it HTTP/1.1\r\n\r\n"})
        for (auto& client : clients) client->send(part);
    // Waits until all 32 requests are held in the handler. Before that, the counts for the loops
    // would say nothing about how the work is spread.
    EXPECT_TRUE(eventually([&] {
        int all = 0;
        for (const auto& [loop, count] : waiting.copy()) all += count;
        return all == kClients;
    }));
    EXPECT_EQ(waiting.copy().size(), kLoops);
    // An even share is 10 or 11 requests for a loop. The test accepts 32 / 3 / 2 = 5 or more in
    // whole numbers, because the spread needn't be perfect.
    for (const auto& [loop, count] : waiting.copy()) EXPECT_GE(count, kClients / kLoops / 2);

    // Must come before the answers are read, since the handlers wait for it. They refer to
    // variables of this test, which end before the fixture's server does, so the test must see all
    // the answers before it returns.
    go_on = true;
    for (auto& client : clients) EXPECT_EQ(client->read_message().status(), 200);
    for (auto& client : clients) {
        // These connections were spread over all loops a moment ago. Now the requests come one at
        // a time, and each must be answered on the shared loop again, so a connection isn't tied
        // to the loop of its last request.
        client->send("GET / HTTP/1.1\r\n\r\n");
        EXPECT_EQ(client->read_message().body, shared);
    }
}

TEST_F(NetServer, KnowsItsPeer) {
    const auto handler = [](Request request) -> Task<Response> {
        // The "!" marks a peer that the server takes for this machine.
        co_return text_response(200, "",
                                request.peer->address + (request.peer->loopback ? "!" : ""));
    };
    EXPECT_EQ(ask(serve(handler), "GET", "/").body, "127.0.0.1!");
    // A listener for IPv4 and IPv6 reports IPv4 addresses in the form of IPv6.
    const auto both = Server::listen(*loops, "::", 0, handler);
    if (!both) GTEST_SKIP() << "no IPv6 here: " << both.error().message;
    EXPECT_EQ(ask((*both)->port(), "GET", "/").body, "127.0.0.1!");
}

TEST_F(NetServer, APortIsTakenOnce) {
    const auto port = serve(echo);
    const auto second = Server::listen(*loops, "127.0.0.1", port, echo);
    ASSERT_FALSE(second);
    EXPECT_TRUE(second.error().is(std::errc::address_in_use)) << second.error().message;
    EXPECT_EQ(server->address(), "127.0.0.1:" + std::to_string(port));
    // Makes the port a used one. The system may remember a closed connection for a while, and that
    // must not keep the next server from taking the port.
    ask(port, "GET", "/");
    server.reset();
    EXPECT_TRUE(Server::listen(*loops, "127.0.0.1", port, echo));
}

TEST_F(NetServer, ClientsThatAreSilentMakeRoom) {
    loops.emplace();
    // The second case shows that the limit for silence doesn't count while a head is coming, since
    // 60ms pass and the connection stays. The last case shows that neither limit counts while the
    // handler works on a request.
    const struct {
        const char* name;
        ServerLimits limits;
        const char* sent;
        bool stays;
    } cases[] = {
        {"half a head", {.head = 60ms}, "GET / HTTP/1.1\r\nx", false},
        {"half a head, slowly", {.head = 1h, .silence = 60ms}, "GET / HTTP/1.1\r\nx", true},
        {"nothing at all", {.silence = 60ms}, "", false},
        {"half a body", {.silence = 60ms}, "POST / HTTP/1.1\r\ncontent-length: 2\r\n\r\nh", false},
        {"a request", {.head = 60ms, .silence = 60ms}, "GET /wait HTTP/1.1\r\n\r\n", true},
    };
    for (const auto& c : cases) {
        const auto quick = Server::listen(
            *loops, "127.0.0.1", 0,
            [](Request request) -> Task<Response> {
                if (request.path == "/wait") co_await sleep(1h);
                Response response = co_await echo(std::move(request));
                co_return response;
            },
            c.limits);
        // The loop looks at the connection when all bytes have been sent.
        std::promise<void> sent;
        // Holds up the first loop until the bytes are sent. Otherwise a slow test could leave the
        // connection empty for 60ms, and the case of half a head would turn into the case of
        // nothing at all. Connecting works meanwhile, because the system completes it without the
        // loop.
        loops->all().front()->post([sent = sent.get_future().share()] { sent.wait(); });
        auto client = Wire::to((*quick)->port());
        client.send(c.sent);
        sent.set_value();
        // A connection that should stay is watched for 200ms, more than three times the limit of
        // 60ms. One that should close gets 10s, so that a busy machine doesn't fail the test.
        EXPECT_NE(client.closes_within(c.stays ? 200ms : 10s), c.stays) << c.name;
    }
}

TEST_F(NetServer, IdleConnectionsKeepNoClientOut) {
    loops.emplace();
    server =
        Server::listen(*loops, "127.0.0.1", 0, echo, {.head = 30ms, .connections = 20}).value();
    std::vector<std::unique_ptr<Wire>> crowd;
    // The connections are kept in `crowd`, because dropping one would close it and lower the
    // count.
    const auto join = [&] { crowd.emplace_back(new Wire(Wire::to(server->port()))); };
    for (int i = 0; i < 20; ++i) join();
    // Twenty connections are just at the limit, not above it. So the first stays, although it has
    // been idle for far longer than the 30ms for a head.
    EXPECT_FALSE(crowd[0]->closes_within(200ms));
    // The 21st connection exceeds the limit, and a connection without a request has to go.
    join();
    EXPECT_TRUE(crowd[0]->closes_within(10s));
    EXPECT_EQ(ask(server->port(), "GET", "/a").body, "GET/a");
}

// The server sends nothing meanwhile. So it must notice the closed connection without a failed
// write.
TEST_F(NetServer, AClientThatLeavesEndsTheWorkForIt) {
    const std::pair<const char*, Handler> cases[] = {
        {"while the handler waits",
         [&](Request request) -> Task<Response> {
             // Lives in the coroutine of the handler, so `alive` falls to 0 only when the server
             // destroys the waiting handler itself.
             Counted work(alive, std::move(request.body));
             co_await read_all(work);
             co_await sleep(1h);
             co_return Response(200);
         }},
        {"while the body waits",
         [&](Request) -> Task<Response> {
             co_return Response(200, {}, std::make_unique<Counted>(alive, waiting_for_ever()));
         }},
        {"while the body is full of words that are never read",
         [&](Request) -> Task<Response> {
             // This body never ends and never waits. The client doesn't read, so the connection
             // fills up and the server is stuck in the middle of sending.
             auto flood =
                 made([]() -> Task<Result<std::string>> { co_return std::string(100'000, 'x'); });
             co_return Response(200, {}, std::make_unique<Counted>(alive, std::move(flood)));
         }},
    };
    const std::string request = "POST / HTTP/1.1\r\ncontent-length: 2\r\n\r\nhi";
    for (const auto& [name, handler] : cases)
        for (const bool killed : {false, true}) {
            const auto port = serve(handler);
            {
                auto client = Wire::to(port);
                // A client that leaves in the ordinary way first sends 500,000 bytes more than its
                // request. The server must notice the end of the connection even with this unread
                // input in front of it.
                client.send(killed ? request : request + std::string(500'000, 'x'));
                // Without this wait, the client could leave before the work has begun, and a count
                // of 0 below would prove nothing.
                EXPECT_TRUE(eventually([&] { return alive == 1; })) << name;
                // The other clients leave at the end of this scope, when `client` is destroyed.
                if (killed) client.reset();
            }
            EXPECT_TRUE(eventually([&] { return alive == 0; }, kPromptly)) << name;
        }
}

TEST_F(NetServer, ClosingTheServerEndsEverything) {
    const auto port = serve([&](Request) -> Task<Response> {
        co_return Response(200, {}, std::make_unique<Counted>(alive, waiting_for_ever()));
    });
    auto busy = Wire::to(port);
    auto idle = Wire::to(port);
    busy.send("GET / HTTP/1.1\r\n\r\n");
    // Once the first line is here, the handler has returned its body, so `alive` is 1 when the
    // server is closed.
    EXPECT_EQ(busy.read_until("\r\n"), "HTTP/1.1 200 OK\r\n");
    server.reset();
    // Checked at once and not with `eventually`, because the destructor of the server must not
    // return before the bodies are gone.
    EXPECT_EQ(alive, 0);
    EXPECT_TRUE(busy.closes_within(kPromptly));
    EXPECT_TRUE(idle.closes_within(kPromptly));
}

TEST_F(NetServer, StoppingLetsAnswersEnd) {
    std::atomic<bool> go_on = false;
    const auto port = serve([&](Request) -> Task<Response> {
        // The first call gives "first ", the second waits for `go_on` and gives "last", and the
        // third ends the body. So the test decides how long the answer takes.
        co_return Response(200, {}, made([&, n = 0]() mutable -> Task<Result<std::string>> {
                               if (++n == 1) co_return "first ";
                               if (n == 3) co_return "";
                               while (!go_on) co_await sleep(1ms);
                               co_return "last";
                           }));
    });
    auto idle = Wire::to(port);
    auto busy = Wire::to(port);
    busy.send("GET / HTTP/1.1\r\n\r\n");
    // The answer must be under way before `stop` is called, because a connection without a request
    // is closed at once.
    busy.read_until("\r\n\r\n");

    std::atomic<bool> drained = false;
    server->stop([&] { drained = true; });
    EXPECT_TRUE(idle.closes_within(10s));
    // The next server can use the port while the old answer is still being sent.
    const auto successor = Server::listen(*loops, "127.0.0.1", port, echo);
    ASSERT_TRUE(successor) << successor.error().message;
    // The old answer is still waiting for `go_on`, so its connection is open and the callback must
    // not have come yet.
    EXPECT_FALSE(drained);
    go_on = true;
    // The chunks have 6 and 4 bytes, and the final one of size 0 shows that the answer wasn't cut.
    // The client never asked for a close, so `read_to_end` returns because the stopped server
    // closes after the answer.
    EXPECT_EQ(busy.read_to_end(), "6\r\nfirst \r\n4\r\nlast\r\n0\r\n\r\n");
    // The callback refers to a variable of this test, so it must have run before the test returns.
    EXPECT_TRUE(eventually([&] { return drained.load(); }));
    EXPECT_EQ(ask(port, "GET", "/new").body, "GET/new");
}

TEST_F(NetServer, StoppingEndsWhatNeverEnds) {
    const auto port =
        serve([](Request) -> Task<Response> { co_return Response(200, {}, waiting_for_ever()); });
    auto client = Wire::to(port);
    client.send("GET / HTTP/1.1\r\n\r\n");
    client.read_until("\r\n\r\n");
    std::atomic<bool> drained = false;
    // The body would wait for an hour, so the connection can only close in time because the 50ms
    // run out. `drained` must be called after such a forced end too.
    server->stop([&] { drained = true; }, 50ms);
    EXPECT_TRUE(client.closes_within(10s));
    EXPECT_TRUE(eventually([&] { return drained.load(); }));
}

TEST_F(NetServer, AChildThatIsBeingStartedDoesNotKeepThePort) {
    const auto port = serve(echo);
    // Only the calling thread goes on in the child, so no loop runs there, but the child's copies
    // of the sockets stay open.
    const pid_t child = fork();
    if (child == 0) {  // has a copy of every socket, like a child that is being started
        pause();
        _exit(0);
    }
    server->stop();
    // The child is still alive here. If `stop` merely closed the parent's copy of the listening
    // socket, the child's copy would keep the port taken.
    const auto next = Server::listen(*loops, "127.0.0.1", port, echo);
    EXPECT_TRUE(next) << next.error().message;
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST_F(NetServer, EndsConnectionsOfOtherMachinesAlone) {
    const auto addresses = platform::lan_ipv4_addrs();
    if (addresses.empty()) GTEST_SKIP() << "this machine is in no network";
    loops.emplace();
    server = Server::listen(*loops, "0.0.0.0", 0, [](Request) -> Task<Response> {
                 co_return Response(200, {}, waiting_for_ever());
             }).value();
    auto local = Wire::to(server->port());
    auto remote = Wire::to(server->port(), addresses[0].c_str());
    for (auto* client : {&local, &remote}) {
        client->send("GET / HTTP/1.1\r\n\r\n");
        client->read_until("\r\n\r\n");
    }
    // Both connections are in the middle of an answer, so `stop` alone leaves them open. What
    // closes the remote one is the next call.
    server->stop();
    server->close_remote();
    EXPECT_TRUE(remote.closes_within(10s));
    // The remote connection has closed by now, so a look without waiting is enough to see that the
    // local one was spared.
    EXPECT_FALSE(local.closes_within(0ms));
}

TEST_F(NetServer, AnUpstreamThatBreaksOffIsNotAWholeAnswer) {
    const auto port = serve(relay());
    for (const auto end : {Answer::End::Cut, Answer::End::Reset})
        for (const auto& answer :
             {Answer{.body = "half", .end = end}, Answer{.pieces = {"half"}, .end = end}}) {
            upstream.answers({answer});
            const auto got = ask(port, "GET", "/");
            // The head was passed on before the upstream broke off, so the status still says 200.
            // The missing end is the client's only sign of the failure.
            EXPECT_EQ(got.status(), 200);
            EXPECT_FALSE(got.whole);
        }
}

TEST_F(NetServer, AClientThatDoesNotReadDelaysNoOther) {
    // With one loop, the stalled answer and the small ones share a thread. If a write waited for
    // the slow client, the small requests would get no answer.
    const auto port = serve(relay(), 1);
    // Far more than the buffers of a connection usually hold, so sending must come to a halt while
    // the client doesn't read.
    const std::string big(50'000'000, 'x');
    upstream.answers([&](const ScriptedUpstream::Request& request) {
        return Answer{.body = request.path == "/big" ? big : "small"};
    });
    auto stalled = Wire::to(port);
    stalled.send("GET /big HTTP/1.1\r\n\r\n");
    stalled.read_until("\r\n\r\n");
    for (int i = 0; i < 50; ++i) EXPECT_EQ(ask(port, "GET", "/small").body, "small");
    std::size_t size = 0;
    while (size < big.size()) {
        const auto piece = stalled.read();
        // An empty piece means that the connection has ended. Without this check, the loop would
        // then go on for ever.
        ASSERT_FALSE(piece.empty());
        size += piece.size();
    }
    EXPECT_EQ(size, big.size());
}

TEST_F(NetServer, NothingIsLeftOfClientsKilledAtRandom) {
    const auto port = serve(relay());
    const std::vector<std::string> pieces(10, "data: word\n\n");
    upstream.answers([&](const ScriptedUpstream::Request&) {
        auto answer = Answer::events(pieces);
        // Ten events with pauses of 2ms take roughly 20ms. The clients below leave after 0 to
        // 30ms, so they hit the time before, during and after the answer.
        answer.pause = 2ms;
        return answer;
    });
    std::atomic<int> whole = 0;
    std::vector<std::thread> clients;
    for (int i = 0; i < 200; ++i)
        clients.emplace_back([&, i] {
            if (i % 3 > 0) {
                whole += ask(port, "POST", "/", {}, "hello").whole;
                return;
            }
            // The seed is the client's number, so the delays are the same in each run.
            std::minstd_rand random(i);
            auto client = Wire::to(port);
            client.send("POST / HTTP/1.1\r\ncontent-length: 5\r\n\r\nhello");
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 30'000));
            client.reset();
        });
    for (auto& client : clients) client.join();
    // Of the numbers 0 to 199, 67 are multiples of 3 and belong to clients that are killed. The
    // other 133 must get their whole answer in spite of them.
    EXPECT_EQ(whole, 133);
    EXPECT_TRUE(eventually([&] { return alive == 0; }, kPromptly));
    // Loops may keep connections to the upstream open for later requests. So the server and then
    // its loops must go before the upstream can have seen the end of every connection.
    server.reset();
    loops.reset();
    EXPECT_TRUE(eventually([&] {
        const auto requests = upstream.requests();
        return std::all_of(requests.begin(), requests.end(), [](auto& r) { return r.left; });
    }));
}

TEST_F(NetServer, RoutesByPathAndMethod) {
    Router router;
    router.add("GET", "/health", echo);
    router.add("POST", "/v1/messages", echo);
    // The wrapper covers the router's own answers too: the cases below expect its header with 404
    // and 405 as well.
    router.wrap(allow_any_origin);
    const auto port = serve(router.handler());
    // A copy, so the first router keeps answering 404 for unknown paths, while this one passes
    // them to `echo`.
    Router with_rest = router;
    with_rest.otherwise(echo);
    // A route for GET also serves HEAD, and so 405 lists both as allowed. A slash at the end makes
    // a different path, which gives 404 and no list.
    const struct {
        const char *method, *path;
        int status;
        const char* allow;
    } cases[] = {
        {"GET", "/health", 200, ""},           {"HEAD", "/health", 200, ""},
        {"POST", "/health", 405, "GET, HEAD"}, {"GET", "/v1/messages", 405, "POST"},
        {"GET", "/health/", 404, ""},
    };
    for (const auto& c : cases) {
        const auto answer = ask(port, c.method, c.path);
        EXPECT_EQ(answer.status(), c.status) << c.method << c.path;
        EXPECT_EQ(answer.headers.get("allow"), c.allow);
        EXPECT_EQ(answer.headers.get("access-control-allow-origin"), "*");
    }
    // No route takes OPTIONS or PUT, yet the answer is 200 and not 405, because the wrapper
    // answers such a question from a browser itself.
    const auto preflight = ask(port, "OPTIONS", "/health",
                               {{"origin", "http://a"}, {"access-control-request-method", "PUT"}});
    EXPECT_EQ(preflight.status(), 200);
    EXPECT_EQ(preflight.headers.get("access-control-allow-headers"), "*");
    EXPECT_EQ(ask(serve(with_rest.handler()), "GET", "/any").body, "GET/any");
}

}  // namespace
