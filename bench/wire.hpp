// HTTP/1.1 as the two ends of the benchmark speak it.
//
// Both ends must be faster than anything that stands between them, so they look for nothing but
// the end of a message and for marks. A mark is the time at which the upstream wrote an event, set
// into the event's text. It comes through every conversion, and tells how long that took.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace bench {

// Of one clock for the whole machine, in microseconds.
std::int64_t now();

inline constexpr char kMark = '@';  // stands nowhere else in what the upstream sends
std::string mark();
// Reads the number behind a mark; 0 when not all of it is there.
std::int64_t time_of_mark(std::string_view text);

// A listening socket on the loopback; several may share a port.
int listen_on(std::uint16_t port);
int connect_to(std::uint16_t port);

// Follows one message to its end. Nothing may follow it before it is answered.
class Message {
public:
    // True when these bytes complete it.
    bool push(std::string_view bytes);
    bool begun() const { return !head_.empty(); }
    const std::string& head() const { return head_; }  // and perhaps a piece of the body

private:
    static constexpr std::size_t kUnknown = -1;

    std::string head_;
    bool in_body_ = false;
    std::size_t left_ = kUnknown;  // of the body; unknown when it comes in chunks
    std::string last_bytes_;
};

}  // namespace bench
