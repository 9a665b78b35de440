#include "platform/listeners.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>
#include <filesystem>

#include "core/descriptor.hpp"

namespace ravo::platform {
namespace {

namespace fs = std::filesystem;

struct Listener {
    uid_t user;
    std::uint32_t inode;  // of the listening socket
};

// Asks the kernel which socket gets a connection to this address. Reading the table in /proc would
// take milliseconds, even when it is empty.
std::optional<Listener> find_listener(const std::string& host, std::uint16_t port) {
    struct {
        nlmsghdr header{};
        inet_diag_req_v2 request{};
    } question;
    question.header.nlmsg_len = sizeof question;
    question.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.header.nlmsg_flags = NLM_F_REQUEST;
    question.request.sdiag_protocol = IPPROTO_TCP;
    question.request.idiag_states = ~0u;
    inet_diag_sockid& socket = question.request.id;
    socket.idiag_sport = htons(port);
    socket.idiag_cookie[0] = socket.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    const char* address = host == "localhost" ? "127.0.0.1" : host.c_str();
    for (const int family : {AF_INET, AF_INET6})
        if (::inet_pton(family, address, socket.idiag_src) == 1) {
            question.request.sdiag_family = static_cast<std::uint8_t>(family);
            std::memcpy(socket.idiag_dst, socket.idiag_src, sizeof socket.idiag_src);
        }
    if (question.request.sdiag_family == 0) return std::nullopt;

    const core::Descriptor kernel(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (!kernel || ::send(*kernel, &question, sizeof question, 0) < 0) return std::nullopt;
    alignas(nlmsghdr) char answer[4096];
    const ssize_t size = ::recv(*kernel, answer, sizeof answer, MSG_DONTWAIT);
    nlmsghdr header;
    inet_diag_msg found;
    if (size < ssize_t(NLMSG_HDRLEN + sizeof found)) return std::nullopt;
    std::memcpy(&header, answer, sizeof header);
    std::memcpy(&found, answer + NLMSG_HDRLEN, sizeof found);
    const bool listens =
        header.nlmsg_type == SOCK_DIAG_BY_FAMILY && found.idiag_state == TCP_LISTEN;
    return listens ? std::optional(Listener{found.idiag_uid, found.idiag_inode}) : std::nullopt;
}

}  // namespace

std::optional<uid_t> owner_of_listener(const std::string& host, std::uint16_t port) {
    const auto listener = find_listener(host, port);
    return listener ? std::optional(listener->user) : std::nullopt;
}

bool is_served_by(std::uint32_t pid, const std::string& host, std::uint16_t port) {
    const auto listener = find_listener(host, port);
    if (!listener) return false;
    const fs::path socket = fmt::format("socket:[{}]", listener->inode);
    std::error_code error;
    for (fs::directory_iterator file(fmt::format("/proc/{}/fd", pid), error), end;
         !error && file != end; file.increment(error)) {
        std::error_code closed;
        if (fs::read_symlink(file->path(), closed) == socket) return true;
    }
    return false;
}

}  // namespace ravo::platform
