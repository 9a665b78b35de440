// Lets the user stop a turn while it works.
#pragma once

#include <functional>

#include "net/job.hpp"
#include "net/loop.hpp"

namespace ravo::assistant {

// Returns true as soon as the user has stopped the work.
using StopSwitch = std::function<bool()>;

core::Error stopped();
bool was_stopped(const core::Error& error);
core::Error no_sign_of_life();

inline constexpr auto kEndless = std::chrono::milliseconds::max();

// Waits until the task is done, the user stops the work, or `patience` is over. A stop takes effect
// within a tenth of a second. A task that isn't done is destroyed, and that ends its work.
template <class T>
net::Task<core::Result<T>> unless_stopped(net::Task<core::Result<T>> task, const StopSwitch& stop,
                                          std::chrono::milliseconds patience = kEndless) {
    constexpr std::chrono::milliseconds kPause(40);
    if (stop()) co_return stopped();
    net::Job<core::Result<T>> job(std::move(task));
    for (;; patience -= kPause) {
        const bool done = co_await job.wait_for(kPause);
        if (stop()) co_return stopped();
        if (done) co_return job.take();
        if (patience <= kPause) co_return no_sign_of_life();
    }
}

}  // namespace ravo::assistant
