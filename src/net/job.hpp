// Runs a task beside the task that started it.
//
//     Job<Reply> job(ask(upstream));
//     while (!co_await job.wait_for(15s)) keep_alive();
//     Reply reply = job.take();
//
// The job starts at once. Destroying the job destroys its task.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "net/task.hpp"

namespace ravo::net {

// Calls `done` on this loop after `time`, unless the timer is destroyed first.
class Timer {
public:
    Timer(std::chrono::nanoseconds time, std::function<void()> done);
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

private:
    struct State;
    std::shared_ptr<State> state_;
};

Task<void> sleep(std::chrono::nanoseconds time);

template <class T = void>
class Job {
public:
    explicit Job(Task<T> task) : task_(std::move(task)) { task_.start(&when_done_); }
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    bool done() const { return task_.done(); }

    // Calls `call` once, when the job is done. Use it to wait for several things. `call` may
    // destroy the job.
    void when_done(std::function<void()> call) {
        if (done())
            call();
        else
            when_done_ = std::move(call);
    }

    // Waits until the job is done or `time` is over. Returns whether the job is done.
    Task<bool> wait_for(std::chrono::nanoseconds time) { return wait_beside(sleep(time)); }
    // Waits until the job or the task `limit` is done. Returns whether the job is done.
    Task<bool> wait_beside(Task<void> limit) {
        if (done()) co_return true;
        Gate gate;
        Job<void> waiting(std::move(limit));
        waiting.when_done([&gate] { gate.open(); });
        const Notice notice{when_done_, gate};
        co_await gate;
        co_return done();
    }

    // Returns the result of a job that is done, or throws what the task has thrown.
    T take() { return task_.take(); }

private:
    // Opens the gate when the job is done. Destroying this object cancels that.
    struct Notice {
        Notice(std::function<void()>& when_done, Gate& gate) : when_done(when_done) {
            when_done = [&gate] { gate.open(); };
        }
        ~Notice() { when_done = nullptr; }
        std::function<void()>& when_done;
    };

    std::function<void()> when_done_;
    Task<T> task_;
};

}  // namespace ravo::net
