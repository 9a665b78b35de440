// A task that runs beside the one that started it.
//
//     Job<Reply> job(ask(upstream));
//     while (!co_await job.wait_for(15s)) keep_alive();
//     Reply reply = job.take();
//
// The job starts at once. Dropping it drops its task.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "net/task.hpp"

namespace ravo::net {

// Calls `done` on this loop after `time`, unless the timer is dropped first.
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

template <class T>
class Job {
public:
    explicit Job(Task<T> task) : runner_(run(std::move(task))) { runner_.start(); }
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    bool done() const { return done_; }

    // Opened, once, when the job is done; for whoever waits for several things.
    void when_done(std::function<void()> call) {
        if (done_)
            call();
        else
            when_done_ = std::move(call);
    }

    // Waits until the job is done, but no longer than `time`. True when it is done.
    Task<bool> wait_for(std::chrono::nanoseconds time) {
        if (done_) co_return true;
        Gate gate;
        const Timer timer(time, [&gate] { gate.open(); });
        when_done_ = [&gate] { gate.open(); };
        co_await gate;
        when_done_ = nullptr;
        co_return done_;
    }

    // The result of a job that is done. Rethrows what the task threw.
    T take() {
        if (failure_) std::rethrow_exception(failure_);
        return std::move(*value_);
    }

private:
    // The outermost coroutine: nobody awaits it, so the job resumes it by hand.
    struct Runner {
        struct promise_type {
            Runner get_return_object() {
                return Runner(std::coroutine_handle<promise_type>::from_promise(*this));
            }
            std::suspend_always initial_suspend() noexcept { return {}; }
            std::suspend_always final_suspend() noexcept { return {}; }
            void return_void() noexcept {}
            void unhandled_exception() noexcept { std::terminate(); }
        };
        explicit Runner(std::coroutine_handle<promise_type> handle) : handle(handle) {}
        Runner(const Runner&) = delete;
        ~Runner() { handle.destroy(); }
        void start() { handle.resume(); }
        std::coroutine_handle<promise_type> handle;
    };

    Runner run(Task<T> task) {
        try {
            value_.emplace(co_await task);
        } catch (...) {
            failure_ = std::current_exception();
        }
        done_ = true;
        if (when_done_) {
            const auto call = std::move(when_done_);
            call();
        }
    }

    bool done_ = false;
    std::optional<T> value_;
    std::exception_ptr failure_;
    std::function<void()> when_done_;
    Runner runner_;  // last: its task may use the members above until it is destroyed
};

}  // namespace ravo::net
