#include "wire.hpp"

#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>

namespace bench {
namespace {

constexpr std::size_t kMarkDigits = 16;
constexpr std::string_view kLastChunk = "\r\n0\r\n\r\n";

int loopback_socket(std::uint16_t port, int (*use)(int, const sockaddr*, socklen_t),
                    const char* what) {
    const int id = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int yes = 1;
    setsockopt(id, SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes);
    setsockopt(id, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (use(id, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return id;
    const std::string problem = strerror(errno);
    close(id);
    throw std::runtime_error(fmt::format("{} port {}: {}", what, port, problem));
}

}  // namespace

std::int64_t now() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

std::string mark() {
    return fmt::format("{}{:016}", kMark, now());
}

std::int64_t time_of_mark(std::string_view text) {
    if (text.size() < 1 + kMarkDigits) return 0;
    std::int64_t time = 0;
    for (const char c : text.substr(1, kMarkDigits)) {
        if (c < '0' || c > '9') return 0;
        time = time * 10 + (c - '0');
    }
    return time;
}

int listen_on(std::uint16_t port) {
    const int id = loopback_socket(port, bind, "can't listen on");
    listen(id, SOMAXCONN);
    return id;
}

int connect_to(std::uint16_t port) {
    return loopback_socket(port, connect, "can't connect to");
}

bool Message::push(std::string_view bytes) {
    if (!in_body_) {
        head_ += bytes;
        const auto end = head_.find("\r\n\r\n");
        if (end == head_.npos) return false;
        in_body_ = true;
        if (const char* length = strcasestr(head_.c_str(), "\ncontent-length:"))
            left_ = std::stoul(length + strlen("\ncontent-length:"));
        bytes = std::string_view(head_).substr(end + 4);
        last_bytes_ = "\r\n";  // the next line begins a chunk
    }
    if (left_ != kUnknown) {
        left_ -= std::min(left_, bytes.size());
        return left_ == 0;
    }
    last_bytes_ += bytes.substr(bytes.size() - std::min(bytes.size(), kLastChunk.size()));
    if (last_bytes_.size() > kLastChunk.size())
        last_bytes_.erase(0, last_bytes_.size() - kLastChunk.size());
    return last_bytes_ == kLastChunk;
}

}  // namespace bench
