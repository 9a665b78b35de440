// Clients that ask the same thing over and over, and note when the answers come.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace bench {

// What some clients saw, in milliseconds.
struct Seen {
    std::vector<double> answers;       // from the question to the end of its answer
    std::vector<double> first_events;  // and to the first event in it
    std::vector<double> delays;        // of later events, since the upstream wrote them
};

// Asks on so many connections at once, all on this thread. After each answer `again` decides
// whether its connection asks once more. Counts the events while they come. Throws when an answer
// is missing or holds no event.
Seen ask(std::uint16_t port, const std::string& request, int connections,
         const std::function<bool()>& again, std::atomic<std::uint64_t>* events = nullptr);

}  // namespace bench
