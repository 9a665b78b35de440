// Clients that send the same question again and again, and measure when the answers arrive.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace bench {

// The times that a group of clients has measured, in milliseconds.
struct Seen {
    std::vector<double> answers;       // from the question to the end of its answer
    std::vector<double> first_events;  // from the question to the first event
    std::vector<double> delays;        // from writing a later event to its arrival
};

// Sends the request on several connections at once, all in this thread. After each answer, `again`
// decides whether its connection sends another one. Counts events as they arrive. Throws when an
// answer is missing or contains no event.
Seen ask(std::uint16_t port, const std::string& request, int connections,
         const std::function<bool()>& again, std::atomic<std::uint64_t>* events = nullptr);

}  // namespace bench
