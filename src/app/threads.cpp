#include "app/threads.hpp"

namespace ravo::app {

void Threads::start(std::function<void(std::stop_token)> work) {
    const std::lock_guard lock(mutex_);
    running_.remove_if([](const Running& running) { return running.done->load(); });
    const auto done = std::make_shared<std::atomic<bool>>(false);
    running_.push_back({done, std::jthread([done, work = std::move(work)](std::stop_token ending) {
                            work(std::move(ending));
                            *done = true;
                        })});
}

}  // namespace ravo::app
