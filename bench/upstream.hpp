// The upstream behind all measured servers. It is a Chat Completions endpoint that answers as the
// request asks.
//
// A request with `"stream":true` gets as many events as its `max_tokens` says, 50 a second. Other
// requests get one JSON answer. If the request offers tools, the model calls one. Every answer
// contains marks (wire.hpp).
//
// Requests with certain words get the answer of a vendor that is 100 ms away and uses TLS. Then the
// first answer on a connection takes two round trips longer than the others.
#pragma once

#include <cstdint>
#include <thread>
#include <vector>

namespace bench {

inline constexpr char kFromFarAway[] = "Greet me from far away.";

class Upstream {
public:
    // Listens at once, until this object is destroyed.
    explicit Upstream(std::uint16_t port);
    ~Upstream();

private:
    std::vector<std::jthread> threads_;
};

}  // namespace bench
