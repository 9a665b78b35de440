/*
 * Drives a group of HTTP connections from one thread and times their answers by the marks that the
 * upstream writes into them. connect() opens a connection and sends the first question, then run()
 * waits on epoll and hands each readable socket to read(). There the bytes are searched for marks
 * before the answer is checked for its end. A finished answer leads either to the next question on
 * the same connection or to its close, and the run ends when no connection is left.
 */
#include "clients.hpp"

#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <map>
#include <stdexcept>
#include <utility>

#include "wire.hpp"

namespace bench {
namespace {

constexpr int kPatience = 30'000;  // the longest silence on all connections, in milliseconds
constexpr int kSettled = 50;       // the number of events until all streams run evenly

class Clients {
public:
    Clients(std::uint16_t port, const std::string& request, const std::function<bool()>& again,
            std::atomic<std::uint64_t>* events)
        : port_(port), request_(request), again_(again), events_(events) {}
    // After a normal run no client is left. The loop matters when run() throws halfway.
    ~Clients() {
        for (const auto& [id, client] : clients_) close(id);
        close(epoll_);
    }
    Clients(const Clients&) = delete;

    void connect() {
        const int id = connect_to(port_);
        epoll_event event{};
        event.events = EPOLLIN;
        event.data.fd = id;
        epoll_ctl(epoll_, EPOLL_CTL_ADD, id, &event);
        ask(id, clients_[id]);
    }

    Seen run(int connections) {
        for (int i = 0; i < connections; ++i) connect();
        std::array<epoll_event, 256> ready;
        while (!clients_.empty()) {
            // The epoll set is level-triggered, so read() may take one buffer's worth and leave
            // the rest for the next round.
            const int count = epoll_wait(epoll_, ready.data(), ready.size(), kPatience);
            if (count == 0) throw std::runtime_error("no answer");
            for (int i = 0; i < count; ++i) read(ready[i].data.fd);
        }
        return std::move(seen_);
    }

private:
    struct Client {
        int answers = 0;
        std::int64_t asked = 0;
        std::int64_t latest_event = 0;
        int events = 0;
        Message answer;
    };

    void ask(int id, Client& client) {
        client.answer = {};
        client.asked = now();
        std::string_view rest = request_;
        while (!rest.empty()) {
            const auto sent = send(id, rest.data(), rest.size(), MSG_NOSIGNAL);
            if (sent < 0) return;  // read() finds out why
            rest.remove_prefix(sent);
        }
    }

    void read(int id) {
        const auto size = recv(id, buffer_.data(), buffer_.size(), MSG_DONTWAIT);
        if (size < 0 && errno == EAGAIN) return;
        Client& client = clients_.at(id);
        if (size <= 0) {
            if (client.answer.begun() || client.answers == 0)
                throw std::runtime_error("an answer broke off");
            // Some servers close a connection after a number of requests.
            leave(id);
            // The new Client starts with no answers, so a server that closes it again before
            // answering ends the run with an exception, not in an endless series of connections.
            return connect();
        }
        const std::string_view bytes(buffer_.data(), size);
        look_for_events(client, bytes);
        if (!client.answer.push(bytes)) return;
        // Requires a mark that is not older than the question, so a stored copy of an earlier
        // answer fails here.
        if (client.latest_event < client.asked || !client.answer.head().starts_with("HTTP/1.1 200"))
            throw std::runtime_error("not the upstream's answer: " +
                                     client.answer.head().substr(0, 300));
        seen_.answers.push_back(double(now() - client.asked) / 1000);
        ++client.answers;
        if (again_())
            ask(id, client);
        else
            leave(id);
    }

    // Some answers repeat their text at the end. So an event only counts when its mark is new.
    void look_for_events(Client& client, std::string_view bytes) {
        std::uint64_t found = 0;
        for (std::size_t at; (at = bytes.find(kMark)) != bytes.npos; bytes.remove_prefix(at + 1)) {
            const auto written = time_of_mark(bytes.substr(at));
            if (written <= client.latest_event) continue;
            const std::int64_t time = now();
            // latest_event is still from an earlier answer, or 0, so this is the first event since
            // the question.
            if (client.latest_event < client.asked)
                seen_.first_events.push_back(double(time - client.asked) / 1000);
            // The count runs on over all answers of a connection. In a stream of 200 events, the
            // 51st to the 200th give up to 150 delays.
            if (++client.events > kSettled) seen_.delays.push_back(double(time - written) / 1000);
            client.latest_event = written;
            ++found;
        }
        if (events_) *events_ += found;
    }

    void leave(int id) {
        clients_.erase(id);
        close(id);
    }

    const std::uint16_t port_;
    // This and the next member are references, so the caller's objects must outlive the run. ask()
    // below keeps to this, since its Clients object lives only within the return statement.
    const std::string& request_;
    const std::function<bool()>& again_;
    std::atomic<std::uint64_t>* const events_;
    const int epoll_ = epoll_create1(EPOLL_CLOEXEC);
    std::map<int, Client> clients_;
    Seen seen_;
    std::array<char, 64 * 1024> buffer_;
};

}  // namespace

Seen ask(std::uint16_t port, const std::string& request, int connections,
         const std::function<bool()>& again, std::atomic<std::uint64_t>* events) {
    return Clients(port, request, again, events).run(connections);
}

}  // namespace bench
