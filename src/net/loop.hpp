// The threads that serve requests.
//
// A loop is one thread with its own sockets, timers and upstream connections. A request and all its
// work stay on one loop, so code on a loop needs no locks against other code there. Never block a
// loop: use run_blocking for files, child processes and everything else that may wait for the
// system.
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
    // Returns the loop of this thread. Only call it in tasks and handlers.
    static Loop& current();
    bool is_current() const;

    // Runs `work` soon on this loop. Any thread may call this. The order of the calls is kept.
    void post(std::function<void()> work);

    struct Parts;  // see net/loop_parts.hpp
    explicit Loop(std::unique_ptr<Parts> parts);
    ~Loop();
    Parts& parts() { return *parts_; }

private:
    std::unique_ptr<Parts> parts_;
};

// A few loops, and worker threads for blocking work. Destroy them after the servers that use them.
class Loops {
public:
    explicit Loops(unsigned count = 3);
    // Destroys all waiting tasks, ends the loops and waits for the workers.
    ~Loops();

    // Returns each loop in turn.
    Loop& next();
    std::vector<Loop*> all() const;

    // Starts a task on one of the loops. No result is returned.
    void start(std::function<Task<void>()> work);

    // Runs the task that `work` returns on one of the loops, and waits for its result. Only call it
    // from main(), from tests and from threads of your own. On a loop or a worker it throws an
    // exception, because it could wait for itself.
    template <class Work>
    auto run(Work work);

private:
    void start(std::function<Task<void>()> work, std::function<void(std::exception_ptr)> done);
    void run_and_wait(std::function<Task<void>()> work);

    struct Threads;
    std::unique_ptr<Threads> threads_;
};

// A function that waits for a time. Tests use one that only changes their clock.
using Sleep = std::function<Task<void>(std::chrono::nanoseconds)>;

// Calls `work` on a worker thread and returns its result on this loop. If the task is destroyed
// meanwhile, `work` still runs to its end and the result is lost. So `work` must own everything
// that it uses.
//
//     auto work = [text] { return save(text); };
//     const auto saved = co_await net::run_blocking(std::move(work));
//
// Give the lambda a name first, as here, if it captures more than pointers and numbers. g++ 12
// copies an unnamed lambda in an expression with co_await byte by byte, which destroys captured
// texts.
template <class Function>
Task<std::invoke_result_t<Function>> run_blocking(Function work);

// ---- The code of the templates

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

// Runs `work` on a worker, and then `done` on the calling loop. If the returned pointer is
// destroyed before that, `done` is not called.
std::shared_ptr<void> start_blocking(std::function<void()> work, std::function<void()> done);

template <class Function>
Task<std::invoke_result_t<Function>> run_blocking(Function work) {
    using T = std::invoke_result_t<Function>;
    auto outcome = std::make_shared<task_detail::Promise<T>>();
    auto call = [outcome, work = std::move(work)]() mutable {
        try {
            if constexpr (std::is_void_v<T>)
                work();
            else
                outcome->return_value(work());
        } catch (...) {
            outcome->unhandled_exception();
        }
    };
    Gate finished;
    const auto running = start_blocking(std::move(call), [&finished] { finished.open(); });
    co_await finished;
    co_return outcome->take();
}

}  // namespace ravo::net
