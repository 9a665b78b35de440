// A value that several threads share.
//
// The value can only be reached inside a function that is given to read() or write(). So the lock
// can't be forgotten, and a coroutine can't hold it while it waits.
#pragma once

#include <mutex>
#include <utility>

namespace ravo::core {

template <class T>
class Guarded {
public:
    Guarded() = default;
    explicit Guarded(T value) : value_(std::move(value)) {}

    template <class Function>
    decltype(auto) read(Function&& function) const {
        std::lock_guard lock(mutex_);
        return std::forward<Function>(function)(static_cast<const T&>(value_));
    }
    template <class Function>
    decltype(auto) write(Function&& function) {
        std::lock_guard lock(mutex_);
        return std::forward<Function>(function)(value_);
    }

    T copy() const {
        return read([](const T& value) { return value; });
    }

private:
    mutable std::mutex mutex_;
    T value_{};
};

}  // namespace ravo::core
