// Threads for work that waits for tasks. The workers of net::run_blocking must not do such work,
// because they might wait for one another.
#pragma once

#include <future>
#include <list>
#include <mutex>
#include <thread>

#include "net/job.hpp"

namespace ravo::app {

// The destructor asks all running work to end, and waits for it.
class Threads {
public:
    // Runs `work` on a new thread and returns its result on this loop. `work` gets a
    // std::stop_token. When the task is destroyed, the work goes on and its result is lost. So
    // `work` must own everything that it uses.
    template <class Work>
    net::Task<std::invoke_result_t<Work, std::stop_token>> run(Work work) {
        std::packaged_task<std::invoke_result_t<Work, std::stop_token>(std::stop_token)> task(
            std::move(work));
        auto result = task.get_future();
        start([task = std::make_shared<decltype(task)>(std::move(task))](std::stop_token ending) {
            (*task)(std::move(ending));
        });
        while (result.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            co_await net::sleep(std::chrono::milliseconds(10));
        co_return result.get();
    }

private:
    void start(std::function<void(std::stop_token)> work);

    struct Running {
        std::shared_ptr<std::atomic<bool>> done;
        std::jthread thread;
    };
    std::mutex mutex_;
    std::list<Running> running_;
};

}  // namespace ravo::app
