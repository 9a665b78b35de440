// How a turn learns that the user has had enough.
#pragma once

#include <functional>

#include "net/job.hpp"
#include "net/loop.hpp"

namespace ravo::assistant {

// True from the moment the user wants the work to end.
using StopSwitch = std::function<bool()>;

core::Error stopped();
bool was_stopped(const core::Error& error);
core::Error no_sign_of_life();

inline constexpr auto kEndless = std::chrono::milliseconds::max();

// Waits for a task, but no longer than the user does: a stop is heard within a tenth of a second,
// and dropping the task ends what it was waiting for. When `patience` is over, the task is dropped
// as well.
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
