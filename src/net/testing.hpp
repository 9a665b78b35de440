// Both ends of the network for tests: an upstream that answers from a script, and a client that
// sends exactly the given bytes. They use plain blocking sockets, so that they can't have the same
// faults as our own code.
//
//     ScriptedUpstream upstream;
//     upstream.answers({{503}, {200, R"({"ok":true})"}});
//     ...
//     EXPECT_EQ(upstream.requests()[1].headers.get("authorization"), "Bearer second");
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <list>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "core/guarded.hpp"
#include "net/http.hpp"

namespace ravo::net {

// Returns the whole body of an answer whose body is ready and needs no loop.
inline std::string body_text(const Response& response) {
    auto text = read_all(*response.body);
    text.start();
    return text.take().value();
}

// Returns a text of about `size` bytes. A part that is lost or in the wrong place can be noticed.
inline std::string long_text(std::size_t size) {
    std::string text;
    for (int i = 0; text.size() < size; ++i) text += std::to_string(i) + std::string(100, ' ');
    return text;
}

// How long a test waits for something before it fails. A busy machine may need many seconds.
inline constexpr std::chrono::seconds kLongestWait(30);

// The limit for things that must happen without a wait. It allows for a busy machine, but is
// shorter than the times after which connections close by themselves.
inline constexpr std::chrono::seconds kPromptly(5);

// Waits until `happened` returns true. Returns false when that takes longer than `limit`.
inline bool eventually(const std::function<bool()>& happened,
                       std::chrono::milliseconds limit = kLongestWait) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!happened()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

inline sockaddr_in address_of(const char* host, std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    inet_pton(AF_INET, host, &address.sin_addr);
    address.sin_port = htons(port);
    return address;
}

// A port of this machine. No program listens there as long as this object exists.
class ClosedPort {
public:
    explicit ClosedPort(const char* host = "127.0.0.1", std::uint16_t port = 0)
        : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        auto address = address_of(host, port);
        socklen_t size = sizeof address;
        if (::bind(socket_, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
            ::getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size) != 0)
            throw std::runtime_error("no free port");
        port_ = ntohs(address.sin_port);
    }
    ~ClosedPort() { ::close(socket_); }
    ClosedPort(const ClosedPort&) = delete;
    ClosedPort& operator=(const ClosedPort&) = delete;

    std::uint16_t port() const { return port_; }

private:
    const int socket_;
    std::uint16_t port_ = 0;
};

// Returns a port for a server that a test is about to start. No other program gets this port: the
// system never chooses one of these by itself, and other tests see that it is taken as long as this
// process runs.
inline std::uint16_t free_port() {
    constexpr int kFirst = 10'000, kCount = 10'000;
    const int start = std::random_device()() % kCount;
    for (int i = 0; i < kCount; ++i) {
        const auto port = std::uint16_t(kFirst + (start + i) % kCount);
        sockaddr_un name{};
        name.sun_family = AF_UNIX;
        std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "ravo-test-port-%d", port);
        const int taken = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const int trial = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const int yes = 1;
        ::setsockopt(trial, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
        const auto address = address_of("0.0.0.0", port);
        const bool ours =
            ::bind(taken, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 &&
            ::bind(trial, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        ::close(trial);
        if (ours) return port;
        ::close(taken);
    }
    throw std::runtime_error("no free port");
}

// A request or an answer, as it arrived.
struct Message {
    std::string first_line;
    Headers headers;
    std::string body;
    bool whole = false;  // false: the other side closed too early

    int status() const {
        return first_line.starts_with("HTTP/") ? std::stoi(first_line.substr(9)) : 0;
    }
};

// A test's connection.
class Wire {
public:
    // Connects to a server on this machine, at any address of the machine. Every later wait
    // ends after `kLongestWait`.
    static Wire to(std::uint16_t port, const char* host = "127.0.0.1") {
        const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const timeval limit{kLongestWait.count(), 0};
        ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        auto address = address_of(host, port);
        if (::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
            ::close(socket);
            throw std::runtime_error("no server listens on port " + std::to_string(port));
        }
        return Wire(socket);
    }
    explicit Wire(int socket) : socket_(socket) {
        const int yes = 1;
        ::setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    }
    ~Wire() { ::close(socket_); }
    Wire(const Wire&) = delete;
    Wire& operator=(const Wire&) = delete;

    // Returns false when the other side has closed the connection.
    bool send(std::string_view bytes) {
        while (!bytes.empty()) {
            const auto sent = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent <= 0) return false;
            bytes.remove_prefix(sent);
        }
        return true;
    }
    // Returns the bytes that have arrived, or an empty text when the other side has closed the
    // connection.
    std::string read() {
        if (buffer_.empty()) fill();
        return std::exchange(buffer_, {});
    }
    // Reads up to the text `end`, and includes it. Returns less when the other side closes first.
    std::string read_until(std::string_view end) {
        std::size_t found;
        while ((found = buffer_.find(end)) == buffer_.npos)
            if (!fill()) return std::exchange(buffer_, {});
        return take(found + end.size());
    }
    std::string read_to_end() {
        while (fill()) {
        }
        return std::exchange(buffer_, {});
    }
    // Reads a request or an answer. An answer to HEAD has no body.
    Message read_message(bool head_only = false) {
        Message message;
        message.first_line = read_line();
        for (std::string line; !(line = read_line()).empty();) {
            const auto colon = std::min(line.find(':'), line.size() - 1);
            const auto value = std::min(line.find_first_not_of(' ', colon + 1), line.size());
            message.headers.add(line.substr(0, colon), line.substr(value));
        }
        message.whole = !message.first_line.empty();
        if (head_only || !message.whole) return message;
        if (message.headers.get("transfer-encoding") == "chunked") {
            for (std::size_t size = 1; size > 0 && message.whole;) {
                const auto line = read_line();
                size = std::strtoul(line.c_str(), nullptr, 16);
                auto data = read_exactly(size + 2);
                message.whole = !line.empty() && data.size() == size + 2;
                message.body += data.substr(0, size);
            }
        } else if (const auto* length = message.headers.find("content-length")) {
            message.body = read_exactly(std::stoull(*length));
            message.whole = message.body.size() == std::stoull(*length);
        } else if (message.first_line.starts_with("HTTP/")) {
            message.body = read_to_end();
        }
        return message;
    }

    // Returns whether the other side closes the connection within this time.
    bool closes_within(std::chrono::milliseconds time) {
        pollfd wait{socket_, POLLRDHUP, 0};
        return ::poll(&wait, 1, int(time.count())) > 0;
    }
    // Ends all waits for this socket. Any thread may call this.
    void shut() { ::shutdown(socket_, SHUT_RDWR); }
    // Ends the connection as if this process was killed. Bytes on their way are lost.
    void reset() {
        sockaddr nobody{};
        nobody.sa_family = AF_UNSPEC;
        ::connect(socket_, &nobody, sizeof nobody);
    }

private:
    bool fill() {
        char data[16 * 1024];
        const auto size = ::recv(socket_, data, sizeof data, 0);
        if (size > 0) buffer_.append(data, size);
        return size > 0;
    }
    std::string take(std::size_t size) {
        auto taken = buffer_.substr(0, size);
        buffer_.erase(0, size);
        return taken;
    }
    std::string read_line() {
        auto line = read_until("\r\n");
        return line.ends_with("\r\n") ? line.substr(0, line.size() - 2) : "";
    }
    std::string read_exactly(std::size_t size) {
        while (buffer_.size() < size && fill()) {
        }
        return take(size);
    }

    const int socket_;
    std::string buffer_;
};

// Opens a new connection, sends one request and returns the whole answer.
inline Message ask(std::uint16_t port, std::string_view method, std::string_view target,
                   const Headers& headers = {}, std::string_view body = {}) {
    std::string head(method);
    head.append(" ").append(target).append(" HTTP/1.1\r\nhost: 127.0.0.1\r\nconnection: close\r\n");
    for (const auto& [name, value] : headers) head += name + ": " + value + "\r\n";
    if (!body.empty()) head += "content-length: " + std::to_string(body.size()) + "\r\n";
    auto wire = Wire::to(port);
    wire.send(head + "\r\n");
    wire.send(body);
    return wire.read_message(method == "HEAD");
}

// An answer of a scripted upstream.
struct Answer {
    int status = 200;  // 0: sends only `body`, without a head
    std::string body = {};
    Headers headers = {{"content-type", "application/json"}};
    std::vector<std::string> pieces = {};  // sent one by one as chunks, instead of `body`
    std::chrono::milliseconds pause{0};    // before the head and before each piece

    enum class End {
        Whole,
        Cut,     // closes the connection before the answer is complete
        Reset,   // ends the connection as if the upstream was killed
        Silence  // sends nothing more, but keeps the connection open
    };
    End end = End::Whole;
    std::function<void()> between = {};  // called between two pieces

    static Answer events(std::vector<std::string> pieces) {
        return {.headers = {{"content-type", "text/event-stream"}}, .pieces = std::move(pieces)};
    }
    static Answer silence() { return {.status = 0, .end = End::Silence}; }
    static Answer hang_up() { return {.status = 0, .end = End::Cut}; }
};

class ScriptedUpstream {
public:
    struct Request {
        std::string method;
        std::string path;
        std::string query;  // "?" and the text behind it, or empty
        Headers headers;
        std::string body;
        bool left = false;  // true when the client has closed the connection of this request
    };

    ScriptedUpstream() : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        auto address = address_of("127.0.0.1", 0);
        socklen_t size = sizeof address;
        if (::bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
            ::listen(listener_, SOMAXCONN) != 0 ||
            ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size) != 0)
            throw std::runtime_error("no free port");
        port_ = ntohs(address.sin_port);
        accepting_ = std::thread([this] { accept(); });
    }
    ~ScriptedUpstream() {
        ::shutdown(listener_, SHUT_RDWR);
        accepting_.join();
        for (auto& connection : connections_) connection.wire.shut();
        for (auto& connection : connections_) connection.thread.join();
        ::close(listener_);
    }

    std::uint16_t port() const { return port_; }
    std::string url(std::string_view path = "") const {
        return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
    }

    // Uses one answer for each request. The last answer is repeated.
    void answers(std::vector<Answer> script) {
        auto left = std::make_shared<core::Guarded<std::vector<Answer>>>(std::move(script));
        answers([left](const Request&) {
            return left->write([](auto& script) {
                Answer answer = script.front();
                if (script.size() > 1) script.erase(script.begin());
                return answer;
            });
        });
    }
    // Calls `decide` for each request, on several threads at the same time.
    void answers(std::function<Answer(const Request&)> decide) {
        decide_.write([&](auto& current) { current = std::move(decide); });
    }

    // Returns all requests so far, in the order in which they were complete.
    std::vector<Request> requests() const { return requests_.copy(); }
    // Returns how many requests have arrived since the last call.
    std::size_t new_requests() {
        const auto now = requests_.read([](const auto& requests) { return requests.size(); });
        return now - std::exchange(counted_, now);
    }

private:
    struct Connection {
        explicit Connection(int socket) : wire(socket) {}
        Wire wire;
        std::thread thread;
    };

    void accept() {
        int socket;
        while ((socket = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0) {
            auto& connection = connections_.emplace_back(socket);
            connection.thread = std::thread([this, &wire = connection.wire] { serve(wire); });
        }
    }

    void serve(Wire& wire) {
        std::vector<std::size_t> served;
        for (bool open = true; open;) {
            auto message = wire.read_message();
            if (!message.whole) break;
            const auto request = understand(std::move(message));
            served.push_back(requests_.write([&](auto& requests) {
                requests.push_back(request);
                return requests.size() - 1;
            }));
            const auto decide = decide_.copy();
            open = send(wire, request, decide(request));
        }
        requests_.write([&](auto& requests) {
            for (const auto index : served) requests[index].left = true;
        });
        wire.shut();
    }

    static Request understand(Message message) {
        const auto& line = message.first_line;
        const auto target = line.find(' ') + 1;
        const auto end = line.rfind(' ');
        const auto query = std::min(line.find('?'), end);
        return {line.substr(0, target - 1), line.substr(target, query - target),
                line.substr(query, end - query), std::move(message.headers),
                std::move(message.body)};
    }

    // Returns false when the connection must be closed after this answer.
    bool send(Wire& wire, const Request& request, const Answer& answer) {
        if (answer.pause.count() > 0 && wire.closes_within(answer.pause)) return false;
        if (answer.status == 0) {
            if (!wire.send(answer.body)) return false;
        } else {
            std::string head = "HTTP/1.1 " + std::to_string(answer.status) + " Scripted\r\n";
            for (const auto& [name, value] : answer.headers) head += name + ": " + value + "\r\n";
            const bool chunked = !answer.pieces.empty();
            // An incomplete answer announces more bytes than it sends.
            const auto length = answer.body.size() + (answer.end == Answer::End::Whole ? 0 : 1);
            head += chunked ? "transfer-encoding: chunked\r\n\r\n"
                            : "content-length: " + std::to_string(length) + "\r\n\r\n";
            if (!wire.send(head)) return false;
            if (request.method == "HEAD") return true;
            if (!wire.send(answer.body)) return false;
            for (const auto& piece : answer.pieces) {
                if (answer.between && &piece != &answer.pieces.front()) answer.between();
                if (answer.pause.count() > 0 && wire.closes_within(answer.pause)) return false;
                char size[20];
                std::snprintf(size, sizeof size, "%zx\r\n", piece.size());
                if (!wire.send(size + piece + "\r\n")) return false;
            }
            if (chunked && answer.end == Answer::End::Whole && !wire.send("0\r\n\r\n"))
                return false;
        }
        if (answer.end == Answer::End::Reset) wire.reset();
        if (answer.end == Answer::End::Silence) wire.closes_within(std::chrono::hours(1));
        return answer.end == Answer::End::Whole;
    }

    const int listener_;
    std::uint16_t port_ = 0;
    core::Guarded<std::function<Answer(const Request&)>> decide_{
        [](const Request&) { return Answer{.body = "{}"}; }};
    core::Guarded<std::vector<Request>> requests_;
    std::size_t counted_ = 0;
    std::list<Connection> connections_;  // only grows, and only while `accepting_` runs
    std::thread accepting_;
};

}  // namespace ravo::net
