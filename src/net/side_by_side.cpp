/*
 * Starts jobs until the allowed number runs, then sleeps at one gate, which ending jobs and the
 * timer both open.
 */
#include "net/side_by_side.hpp"

#include <list>

#include "net/job.hpp"

namespace ravo::net {

Task<> side_by_side(std::size_t at_once, std::size_t count, std::function<Task<>(std::size_t)> work,
                    std::optional<std::chrono::nanoseconds> time_limit) {
    Gate news;
    bool late = false;
    std::optional<Timer> limit;
    if (time_limit)
        limit.emplace(*time_limit, [&] {
            late = true;
            news.open();
        });
    // Declared last, so the jobs are destroyed before the gate that their callbacks open.
    std::list<Job<>> running;
    for (std::size_t next = 0; !late && (next < count || !running.empty());) {
        if (next < count && running.size() < at_once) {
            running.emplace_back(work(next++)).when_done([&] { news.open(); });
            continue;
        }
        co_await news;
        for (auto job = running.begin(); job != running.end();) {
            // A failure is thrown here and ends the loop, so the jobs still running are destroyed.
            if (job->done()) job->take();
            job = job->done() ? running.erase(job) : std::next(job);
        }
    }
}

}  // namespace ravo::net
