// The upstream behind everything that is measured: a Chat Completions endpoint that says what it is
// asked for.
//
// A request with `"stream":true` gets events, 50 a second, as many as its `max_tokens`; any other
// gets one JSON answer. Where tools are offered, the model calls one. Every answer carries marks
// (wire.hpp).
#pragma once

#include <cstdint>
#include <thread>
#include <vector>

namespace bench {

class Upstream {
public:
    // Listens at once and serves until it is dropped.
    explicit Upstream(std::uint16_t port);
    ~Upstream();

private:
    std::vector<std::jthread> threads_;
};

}  // namespace bench
