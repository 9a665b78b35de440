// The threads that carry requests.
//
// A loop is one thread with its own sockets, timers and upstream connections. A request and
// everything done for it stay on one loop, so code on a loop needs no locks among itself. Nothing
// on a loop may block: files, child processes and anything else that can wait for the system go
// through run_blocking.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "net/job.hpp"
#include "net/task.hpp"

namespace ravo::net {

class Loop {
public:
    // The loop whose thread this is; only tasks and handlers may ask.
    static Loop& current();
    bool is_current() const;

    // Runs `work` on this loop, soon. Any thread may call it; order is kept.
    void post(std::function<void()> work);

    struct Parts;  // sockets, timers and upstream connections: net/loop_parts.hpp, for net/ alone
    explicit Loop(std::unique_ptr<Parts> parts);
    ~Loop();
    Parts& parts() { return *parts_; }

private:
    std::unique_ptr<Parts> parts_;
};

// A few loops and a pool of workers for what blocks. They outlive the servers on them.
class Loops {
public:
    explicit Loops(unsigned count = 3);
    // Drops every task that still waits, ends the threads and waits for the workers.
    ~Loops();

    // Loops in turn.
    Loop& next();
    std::vector<Loop*> all() const;

    // Starts a task on some loop and lets it run to its end.
    void start(std::function<Task<void>()> work);

    // Runs the task that `work` makes on some loop, and waits for its result. For main(), tests and
    // other threads of one's own: a loop or a worker that waits for a loop may wait for itself, and
    // is told so by an exception.
    template <class Work>
    auto run(Work work);

private:
    void start(std::function<Task<void>()> work, std::function<void(std::exception_ptr)> done);
    void run_and_wait(std::function<Task<void>()> work);

    struct Threads;
    std::unique_ptr<Threads> threads_;
};

// How code that waits is told to wait; tests pass one that only moves their clock.
using Sleep = std::function<Task<void>(std::chrono::nanoseconds)>;

// Calls `work` on a worker thread and comes back to this loop with its result. When the task is
// dropped meanwhile, `work` still ends, but its result is lost: it must own what it uses.
//
//     auto work = [text] { return save(text); };
//     const auto saved = co_await net::run_blocking(std::move(work));
//
// Give a lambda that holds more than pointers and numbers a name first, wherever it is passed in an
// expression that awaits: g++ 12 moves unnamed ones byte by byte, which no text survives.
template <class Function>
Task<std::invoke_result_t<Function>> run_blocking(Function work);

// ---- implementation of the templates

template <class Work>
auto Loops::run(Work work) {
    using T = decltype(work().take());
    if constexpr (std::is_void_v<T>) {
        run_and_wait(std::move(work));
    } else {
        std::optional<T> result;
        run_and_wait([&]() -> Task<void> {
            T value = co_await work();
            result.emplace(std::move(value));
        });
        return std::move(*result);
    }
}

// Runs `work` on a worker, then `done` on the loop that asked. Dropping the handle drops `done`.
std::shared_ptr<void> start_blocking(std::function<void()> work, std::function<void()> done);

template <class Function>
Task<std::invoke_result_t<Function>> run_blocking(Function work) {
    using T = std::invoke_result_t<Function>;
    Gate finished;
    if constexpr (std::is_void_v<T>) {
        auto outcome = std::make_shared<std::exception_ptr>();
        const auto running = start_blocking(
            [outcome, work = std::move(work)]() mutable {
                try {
                    work();
                } catch (...) {
                    *outcome = std::current_exception();
                }
            },
            [&finished] { finished.open(); });
        co_await finished;
        if (*outcome) std::rethrow_exception(*outcome);
    } else {
        struct Outcome {
            std::optional<T> value;
            std::exception_ptr failure;
        };
        auto outcome = std::make_shared<Outcome>();
        const auto running = start_blocking(
            [outcome, work = std::move(work)]() mutable {
                try {
                    outcome->value.emplace(work());
                } catch (...) {
                    outcome->failure = std::current_exception();
                }
            },
            [&finished] { finished.open(); });
        co_await finished;
        if (outcome->failure) std::rethrow_exception(outcome->failure);
        co_return std::move(*outcome->value);
    }
}

}  // namespace ravo::net
