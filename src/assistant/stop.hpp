// Lets the user stop a turn while it works.
#pragma once

#include <atomic>
#include <functional>

#include "net/job.hpp"
#include "net/loop.hpp"

namespace ravo::assistant {

// Returns true as soon as the user has stopped the work.
using StopSwitch = std::function<bool()>;

// Stops all work that began before it was pressed.
class StopButton {
public:
    void press() { ++pressed_; }
    // Returns the switch for work that begins now. The button must live longer.
    StopSwitch watch() const {
        return [this, before = pressed_.load()] { return pressed_ != before; };
    }

private:
    std::atomic<unsigned> pressed_ = 0;
};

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
