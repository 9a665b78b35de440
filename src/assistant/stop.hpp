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

// Waits for a task, but no longer than the user does: a stop is heard within a tenth of a second,
// and dropping the task ends what it was waiting for.
template <class T>
net::Task<core::Result<T>> unless_stopped(net::Task<core::Result<T>> task, const StopSwitch& stop) {
    if (stop()) co_return stopped();
    net::Job<core::Result<T>> job(std::move(task));
    for (;;) {
        const bool done = co_await job.wait_for(std::chrono::milliseconds(40));
        if (stop()) co_return stopped();
        if (done) co_return job.take();
    }
}

}  // namespace ravo::assistant
