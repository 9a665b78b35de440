/*
 * Plays the part of a vendor: reads HTTP requests and answers them with made-up completions, whole
 * or as a stream of events. Each thread runs one Server with its own sockets, so the threads share
 * no clients and need no lock. serve() first reads what has arrived, then sends the stream events
 * that are due, then the answers that have travelled long enough. In between it sleeps in epoll
 * until the next of these times, which due_ and travelling_ hold.
 */
#include "upstream.hpp"

#include <fmt/format.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <utility>

#include "wire.hpp"

namespace bench {
namespace {

constexpr int kThreads = 2;
constexpr std::int64_t kEventEvery = 20'000;  // in microseconds
constexpr std::int64_t kRoundTrip = 100'000;  // to a vendor that is far away, in microseconds
constexpr int kHandshakes = 2;  // the number of round trips before a new connection is ready

constexpr std::string_view kEnvelope =
    R"("id":"chatcmpl-bench-0123456789","created":1767225600,"model":"upstream-model")";
constexpr std::string_view kUsage =
    R"("usage":{"prompt_tokens":120,"completion_tokens":30,"total_tokens":150})";

bool has(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

// mark() is called anew for each text, since clients measure the delay from the time in it.
std::string content() {
    return fmt::format(R"("content":"some words {}")", mark());
}

std::string tool_call() {
    return fmt::format(
        R"("content":null,"tool_calls":[{{"index":0,"id":"call_1","type":"function",)"
        R"("function":{{"name":"tool_1","arguments":"{{\"path\":\"{}\"}}"}}}}])",
        mark());
}

std::string whole_answer(bool calls_tool) {
    const std::string json =
        fmt::format(R"({{{},"object":"chat.completion","choices":[{{"index":0,"message":)"
                    R"({{"role":"assistant",{}}},"finish_reason":"{}"}}],{}}})",
                    kEnvelope, calls_tool ? tool_call() : content(),
                    calls_tool ? "tool_calls" : "stop", kUsage);
    return fmt::format(
        "HTTP/1.1 200 OK\r\ncontent-type: application/json\r\ncontent-length: {}\r\n\r\n{}",
        json.size(), json);
}

constexpr std::string_view kStreamHead =
    "HTTP/1.1 200 OK\r\ncontent-type: text/event-stream\r\ntransfer-encoding: chunked\r\n\r\n";

// The size is in hexadecimal, as chunked encoding demands: the 14 bytes of "data: [DONE]" with its
// two line breaks get the size e.
std::string chunk(std::string_view data) {
    return fmt::format("{:x}\r\n{}\r\n", data.size(), data);
}

// finish_reason is inserted as it is, so it must be valid JSON: null, or a name with its quotes.
std::string event(std::string_view delta, std::string_view finish_reason) {
    return chunk(fmt::format(
        "data: "
        "{{{},\"object\":\"chat.completion.chunk\",\"choices\":[{{\"index\":0,\"delta\":{{{}}},"
        "\"finish_reason\":{}}}]}}\n\n",
        kEnvelope, delta, finish_reason));
}

// These last chunks carry no mark, so clients do not count them as events. The chunk of size 0
// ends the answer and leaves the connection open for the next request.
std::string stream_end(bool calls_tool) {
    return event("", calls_tool ? R"("tool_calls")" : R"("stop")") +
           chunk(fmt::format("data: {{{},\"choices\":[],{}}}\n\n", kEnvelope, kUsage)) +
           chunk("data: [DONE]\n\n") + "0\r\n\r\n";
}

// One thread with its own listening socket. The kernel divides the connections among these threads.
class Server {
public:
    Server(std::uint16_t port) : listener_(listen_on(port)) { watch(listener_); }
    ~Server() {
        for (const auto& [id, client] : clients_) close(id);
        close(listener_);
        close(epoll_);
    }
    Server(const Server&) = delete;

    void serve(const std::stop_token& stop) {
        std::array<epoll_event, 64> ready;
        while (!stop.stop_requested()) {
            const int count = epoll_pwait2(epoll_, ready.data(), ready.size(), &wait(), nullptr);
            for (int i = 0; i < count; ++i) {
                if (ready[i].data.fd == listener_)
                    accept_client();
                else
                    read(ready[i].data.fd);
            }
            send_due_events();
            send_from_far_away();
        }
    }

private:
    struct Client {
        Message message;
        std::string request;
        std::uint64_t events_left = 0;
        bool is_new = true;
    };
    // All streams have the same speed, so the first one in the queue is always the next.
    struct Due {
        std::int64_t time;
        int client;
    };

    void watch(int id) {
        epoll_event event{};
        event.events = EPOLLIN;
        event.data.fd = id;
        epoll_ctl(epoll_, EPOLL_CTL_ADD, id, &event);
    }

    // Reckons in microseconds and returns nanoseconds. Without due work it gives 100 ms, so that
    // serve() looks at the stop request at least that often. This limit also keeps tv_nsec below
    // one second: 100,000 × 1,000 = 100,000,000. The result lives in a member, because serve()
    // passes its address on.
    const timespec& wait() {
        std::int64_t time = 100'000;
        if (!due_.empty()) time = std::max<std::int64_t>(due_.front().time - now(), 0);
        if (!travelling_.empty())
            time = std::clamp<std::int64_t>(travelling_.begin()->first - now(), 0, time);
        wait_ = {0, time * 1000};
        return wait_;
    }

    void accept_client() {
        const int id = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (id < 0) return;
        clients_[id] = {};
        watch(id);
    }

    void read(int id) {
        const auto size = recv(id, buffer_.data(), buffer_.size(), MSG_DONTWAIT);
        if (size < 0 && errno == EAGAIN) return;
        if (size <= 0) return drop(id);
        Client& client = clients_[id];
        client.request.append(buffer_.data(), size);
        // A large request takes several reads: 0.7 MB needs at least three with this buffer.
        if (!client.message.push({buffer_.data(), std::size_t(size)})) return;
        client.message = {};
        answer(id, client);
        client.request.clear();
    }

    void answer(int id, Client& client) {
        const std::string_view request = client.request;
        const bool calls_tool = has(request, "\"tools\":");
        const bool stream = has(request, "\"stream\":true") || has(request, "\"stream\": true");
        const bool is_new = std::exchange(client.is_new, false);
        if (has(request, kFromFarAway)) {
            // A connection that has had no answer yet pays for the handshake as well: 100 ms × (1
            // + 2) = 300 ms, against 100 ms on a used one.
            const std::int64_t time = kRoundTrip * (is_new ? 1 + kHandshakes : 1);
            travelling_.emplace(now() + time, id);
            return;
        }
        if (!stream) return send(id, whole_answer(calls_tool));
        std::string first(kStreamHead);
        first += event(calls_tool ? tool_call() : content(), "null");
        // The search text has nine characters, so the number starts at limit + 9. Ten characters
        // are cut out, and stoul stops at the first one that is no digit. Without a limit the
        // stream has one event.
        const auto limit = request.find("_tokens\":");
        client.events_left =
            limit == request.npos ? 1 : std::stoul(client.request.substr(limit + 9, 10));
        if (--client.events_left == 0)
            first += stream_end(calls_tool);
        else
            due_.push_back({now() + kEventEvery, id});
        send(id, first);
    }

    void send_due_events() {
        while (!due_.empty() && due_.front().time <= now()) {
            const Due due = due_.front();
            due_.pop_front();
            const auto client = clients_.find(due.client);
            // drop() leaves its entries in due_, so an entry can name a client that is gone, or a
            // number that now belongs to a connection without a running stream.
            if (client == clients_.end() || client->second.events_left == 0) continue;
            std::string next = event(content(), "null");
            // The next time is counted from the planned one, not from now(), so a late event does
            // not shift all that follow.
            if (--client->second.events_left == 0)
                next += stream_end(false);
            else
                due_.push_back({due.time + kEventEvery, due.client});
            send(due.client, next);
        }
    }

    void send_from_far_away() {
        while (!travelling_.empty() && travelling_.begin()->first <= now()) {
            // The entry is erased before send(), because send() may call drop(), which erases from
            // the same map.
            const int client = travelling_.begin()->second;
            travelling_.erase(travelling_.begin());
            send(client, whole_answer(false));
        }
    }

    void send(int id, std::string_view bytes) {
        const auto sent = ::send(id, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent != ssize_t(bytes.size())) drop(id);  // the client has stopped reading
    }

    void drop(int id) {
        // The system reuses the numbers of closed sockets, so an answer left here could reach a
        // later client.
        std::erase_if(travelling_, [&](const auto& answer) { return answer.second == id; });
        clients_.erase(id);
        close(id);
    }

    const int epoll_ = epoll_create1(EPOLL_CLOEXEC);
    const int listener_;
    std::map<int, Client> clients_;
    std::deque<Due> due_;
    // Answers from far away: the time of arrival, and the client.
    std::multimap<std::int64_t, int> travelling_;
    timespec wait_{};
    std::array<char, 256 * 1024> buffer_;
};

}  // namespace

Upstream::Upstream(std::uint16_t port) {
    for (int i = 0; i < kThreads; ++i) {
        // The server is built before its thread starts, so its socket exists by the time the
        // constructor returns.
        auto server = std::make_unique<Server>(port);
        threads_.emplace_back(
            [server = std::move(server)](const std::stop_token& stop) { server->serve(stop); });
    }
}

// The threads are asked to stop and are joined here, which can take about 100 ms because of
// wait().
Upstream::~Upstream() = default;

}  // namespace bench
