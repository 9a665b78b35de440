// The upstream behind everything that is measured: a Chat Completions endpoint that says what it is
// asked for.
//
// A request with `"stream":true` gets events, 50 a second, as many as its `max_tokens`; any other
// gets one JSON answer. Where tools are offered, the model calls one. Every answer carries marks
// (wire.hpp).
//
// Asked with certain words, it plays a vendor that is 100 ms away and speaks TLS: the first answer
// on a connection comes two round trips later than the others.
#pragma once

#include <cstdint>
#include <thread>
#include <vector>

namespace bench {

inline constexpr char kFromFarAway[] = "Greet me from far away.";

class Upstream {
public:
    // Listens at once and serves until it is dropped.
    explicit Upstream(std::uint16_t port);
    ~Upstream();

private:
    std::vector<std::jthread> threads_;
};

}  // namespace bench
