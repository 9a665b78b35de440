#include "windowing/single_instance.hpp"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cstring>
#include <vector>

#include "platform/listeners.hpp"

namespace ravo::windowing {
namespace {

using core::Descriptor;
using Outcome = SingleInstance::Outcome;

constexpr std::string_view kGreeting = "RAVO: is your window open";
constexpr std::string_view kAnswer = "RAVO: yes, here I come ..";
static_assert(kGreeting.size() == 25 && kAnswer.size() == 25);
constexpr int kConnectWithin = 400, kAnswerWithin = 800;  // milliseconds

struct Address {
    sockaddr_storage storage{};
    socklen_t size = 0;

    template <class Kind>
    explicit Address(const Kind& address) : size(sizeof address) {
        std::memcpy(&storage, &address, sizeof address);
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
};

Address loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return Address(address);
}

// Returns an address where nothing listens when the path is too long for a socket.
Address socket_file(const std::filesystem::path& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string name = path;
    const bool fits = name.size() < sizeof address.sun_path;
    name.copy(address.sun_path, fits ? name.size() : 0);
    Address file(address);
    if (!fits) file.size = 0;
    return file;
}

Descriptor open_socket(const Address& address) {
    return Descriptor(::socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
}

Descriptor listen_on(const Address& address) {
    Descriptor socket = open_socket(address);
    const int yes = 1;
    ::setsockopt(*socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (::bind(*socket, address.get(), address.size) != 0 || ::listen(*socket, 8) != 0) return {};
    return socket;
}

bool ready(int socket, short events, int within) {
    pollfd waiting{socket, events, 0};
    return ::poll(&waiting, 1, within) == 1;
}

// Returns whether one read gives exactly this text.
bool reads(int socket, std::string_view text) {
    char buffer[32] = {};
    return ready(socket, POLLIN, kAnswerWithin) &&
           std::string_view(buffer,
                            std::max<ssize_t>(::recv(socket, buffer, sizeof buffer, 0), 0)) == text;
}

bool writes(int socket, std::string_view text) {
    return ::send(socket, text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size());
}

// Asks the program at this address to show its window. Returns whether it does.
bool greets_back(const Address& address) {
    const Descriptor socket(
        ::socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const bool connected = ::connect(*socket, address.get(), address.size) == 0 ||
                           (errno == EINPROGRESS && ready(*socket, POLLOUT, kConnectWithin));
    return connected && writes(*socket, kGreeting) && reads(*socket, kAnswer);
}

Outcome acquire(const std::filesystem::path& config_dir, std::uint16_t port, Descriptor& listener) {
    const auto name = config_dir / "instance.sock";
    const Address file = socket_file(name);
    if (greets_back(file)) return Outcome::AlreadyRunning;
    listener = listen_on(loopback(port));
    if (listener) return Outcome::Acquired;
    const auto owner = platform::owner_of_listener("127.0.0.1", port);
    if (owner.value_or(::getuid()) == ::getuid() && greets_back(loopback(port)))
        return Outcome::AlreadyRunning;

    std::error_code ignored;  // a killed program may have left it
    std::filesystem::remove(name, ignored);
    listener = listen_on(file);
    return listener ? Outcome::Acquired : Outcome::PortBusy;
}

}  // namespace

SingleInstance::SingleInstance(const std::filesystem::path& config_dir, std::uint16_t port)
    : outcome_(acquire(config_dir, port, listener_)) {}

SingleInstance::~SingleInstance() {
    if (listener_) ::shutdown(*listener_, SHUT_RDWR);
    if (server_.joinable()) server_.join();
}

void SingleInstance::serve(std::function<bool()> show_window) {
    if (!listener_) return;
    server_ = std::thread([this, show_window = std::move(show_window)] {
        std::vector<Descriptor> waiting_for_the_end;
        for (;;) {
            Descriptor client(::accept4(*listener_, nullptr, nullptr, SOCK_CLOEXEC));
            if (!client && errno == EINVAL) return;  // the destructor has closed the socket
            if (!client) std::this_thread::sleep_for(std::chrono::milliseconds(100));
            if (!client || !reads(*client, kGreeting)) continue;
            if (show_window())
                writes(*client, kAnswer);
            else
                waiting_for_the_end.push_back(std::move(client));
        }
    });
}

}  // namespace ravo::windowing
