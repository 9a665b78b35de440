// HTTP/1.1 for the clients and the upstream of the benchmark.
//
// Both must be faster than every server between them. So they only look for the end of a message
// and for marks. A mark is the time at which the upstream wrote an event. It is a part of the
// event's text, so it survives every conversion and shows how long the event has travelled.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace bench {

// Returns microseconds. All processes of this machine use the same clock.
std::int64_t now();

inline constexpr char kMark = '@';  // used for nothing else in the upstream's answers
std::string mark();
// Returns the number behind a mark, or 0 when it is incomplete.
std::int64_t time_of_mark(std::string_view text);

// Returns a socket that listens on the loopback address. Several sockets may share a port.
int listen_on(std::uint16_t port);
int connect_to(std::uint16_t port);

// Finds the end of a message. The other side must not send another message before this one is
// answered.
class Message {
public:
    // Returns true when the message is complete with these bytes.
    bool push(std::string_view bytes);
    bool begun() const { return !head_.empty(); }
    const std::string& head() const { return head_; }  // may include the first bytes of the body

private:
    static constexpr std::size_t kUnknown = -1;

    std::string head_;
    bool in_body_ = false;
    std::size_t left_ = kUnknown;  // of the body; unknown when it comes in chunks
    std::string last_bytes_;
};

}  // namespace bench
