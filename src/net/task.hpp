// A coroutine: a piece of work that can wait without holding a thread.
//
// A task starts when it is awaited or given to a Job (net/job.hpp), and stays on the loop on which
// it started. Destroying a waiting task ends it at once: it destroys the task's variables in order,
// and with them its timers and upstream calls. So no code has to cancel anything when a client
// leaves. This is one reason for our own tasks instead of Asio's. The other is that these headers
// compile quickly. A running task can't be destroyed.
//
// GCC 12 compiles some uses of co_await wrongly and gives no warning. So write one co_await in a
// statement and give its result a name. Also create aggregates before the call: in `co_await
// f(Point{1, 2})` the point is destroyed twice. Types with a constructor are safe, which is why
// Call, Request and Response have one.
#pragma once

#include <coroutine>
#include <exception>
#include <functional>
#include <optional>
#include <utility>

namespace ravo::net {

template <class T = void>
class Task;

namespace task_detail {

// Resumes the task that awaited the finished one. That may destroy the finished task.
struct Return {
    bool await_ready() const noexcept { return false; }
    template <class Promise>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> finished) noexcept {
        if (const auto parent = finished.promise().parent) return parent;
        if (auto* when_done = finished.promise().when_done; when_done && *when_done) {
            const auto call = std::exchange(*when_done, nullptr);
            call();
        }
        return std::noop_coroutine();
    }
    void await_resume() const noexcept {}
};

struct PromiseBase {
    std::coroutine_handle<> parent;
    std::function<void()>* when_done = nullptr;  // set when a job runs this task
    std::exception_ptr failure;
    bool started = false;

    std::suspend_always initial_suspend() noexcept { return {}; }
    Return final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { failure = std::current_exception(); }
};

template <class T>
struct Promise : PromiseBase {
    std::optional<T> value;

    Task<T> get_return_object() noexcept;
    template <class U>
    void return_value(U&& result) {
        value.emplace(std::forward<U>(result));
    }
    T take() {
        if (failure) std::rethrow_exception(failure);
        return std::move(*value);
    }
};

template <>
struct Promise<void> : PromiseBase {
    Task<void> get_return_object() noexcept;
    void return_void() noexcept {}
    void take() {
        if (failure) std::rethrow_exception(failure);
    }
};

}  // namespace task_detail

template <class T>
class [[nodiscard]] Task {
public:
    using promise_type = task_detail::Promise<T>;

    explicit Task(std::coroutine_handle<promise_type> handle) noexcept : handle_(handle) {}
    Task(Task&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
    Task& operator=(Task&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Task() {
        if (handle_) handle_.destroy();
    }

    // Runs the task until it has to wait for the first time. Returns whether it is done. Otherwise
    // it continues by itself and can be awaited later.
    bool start(std::function<void()>* when_done = nullptr) {
        handle_.promise().when_done = when_done;
        handle_.promise().started = true;
        handle_.resume();
        return handle_.done();
    }
    bool done() const { return handle_.done(); }
    // Returns the result of a task that is done, or throws what it has thrown.
    T take() { return handle_.promise().take(); }

    bool await_ready() const noexcept { return handle_.done(); }
    // A task that never waits returns here without being suspended. So the stack doesn't grow, even
    // after many such tasks in a row.
    bool await_suspend(std::coroutine_handle<> parent) {
        if (!handle_.promise().started && start()) return false;
        handle_.promise().parent = parent;
        return true;
    }
    T await_resume() { return take(); }

private:
    std::coroutine_handle<promise_type> handle_;
};

namespace task_detail {

template <class T>
Task<T> Promise<T>::get_return_object() noexcept {
    return Task<T>(std::coroutine_handle<Promise>::from_promise(*this));
}
inline Task<void> Promise<void>::get_return_object() noexcept {
    return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}

}  // namespace task_detail

// One task can wait here until the gate is opened. The gate closes again when the task continues.
// open() runs the waiting task at once, and the task may destroy the gate. So call open() as your
// last statement. The gate must exist longer than the tasks that wait at it.
class Gate {
public:
    void open() {
        open_ = true;
        if (waiting_) std::exchange(waiting_, {}).resume();
    }
    bool has_waiter() const { return bool(waiting_); }

    auto operator co_await() noexcept {
        struct Awaiter {
            Gate& gate;
            bool waits = false;

            bool await_ready() const noexcept { return gate.open_; }
            void await_suspend(std::coroutine_handle<> task) noexcept {
                gate.waiting_ = task;
                waits = true;
            }
            void await_resume() noexcept {
                gate.open_ = false;
                waits = false;
            }
            ~Awaiter() {
                if (waits) gate.waiting_ = {};
            }
        };
        return Awaiter{*this};
    }

private:
    bool open_ = false;
    std::coroutine_handle<> waiting_;
};

}  // namespace ravo::net
