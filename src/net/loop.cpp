#include "net/loop.hpp"

#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>
#include <thread>
#include <vector>

#include "core/log.hpp"
#include "net/loop_parts.hpp"

namespace ravo::net {

namespace {

thread_local Loop* current_loop = nullptr;
thread_local bool serves_loops = false;  // true on loops and workers

// Logs the error of a task for which no other task waits.
void report(std::exception_ptr failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        core::log::error("background task failed", {{"error", error.what()}});
    } catch (...) {
        core::log::error("background task failed");
    }
}

}  // namespace

// Threads for work that blocks. There are as many threads as pieces of work at the same time.
class Workers {
public:
    // Finishes all work, also work that hasn't started yet.
    ~Workers() {
        {
            std::lock_guard lock(mutex_);
            ending_ = true;
        }
        changed_.notify_all();
        for (auto& thread : threads_) thread.join();
    }

    void run(std::function<void()> work) {
        std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(work));
        if (waiting_.size() > idle_ && threads_.size() < kMost)
            threads_.emplace_back([this] { serve(); });
        else
            changed_.notify_one();
    }

private:
    static constexpr std::size_t kMost = 64;

    void serve() {
        serves_loops = true;
        std::unique_lock lock(mutex_);
        for (;;) {
            ++idle_;
            changed_.wait(lock, [&] { return ending_ || !waiting_.empty(); });
            --idle_;
            if (waiting_.empty()) return;
            auto work = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            work();
            work = nullptr;
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> waiting_;
    std::vector<std::thread> threads_;
    std::size_t idle_ = 0;
    bool ending_ = false;
};

Loop::Loop(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}
Loop::~Loop() = default;

Loop& Loop::current() {
    return *current_loop;
}

bool Loop::is_current() const {
    return this == current_loop;
}

void Loop::post(std::function<void()> work) {
    asio::post(parts_->io, std::move(work));
}

struct Loops::Threads {
    CurlShare curl_share;
    std::vector<std::unique_ptr<Loop>> loops;
    Workers workers;  // destroyed before the loops, because workers report to them
    std::vector<std::thread> threads;
    std::atomic<std::size_t> turn = 0;
};

Loops::Loops(unsigned count) : threads_(std::make_unique<Threads>()) {
    for (unsigned i = 0; i < count; ++i) {
        auto parts = std::make_unique<Loop::Parts>(threads_->curl_share, threads_->workers);
        threads_->loops.push_back(std::make_unique<Loop>(std::move(parts)));
    }
    for (auto& loop : threads_->loops)
        threads_->threads.emplace_back([&loop = *loop] {
            current_loop = &loop;
            serves_loops = true;
            loop.parts().io.run();
        });
}

Loops::~Loops() {
    for (auto& loop : threads_->loops)
        loop->post([&parts = loop->parts()] {
            parts.errands.clear();
            parts.curl.close();
            // The thread ends when all cancelled operations have reported back.
            parts.stay.reset();
        });
    for (auto& thread : threads_->threads) thread.join();
}

Loop& Loops::next() {
    return *threads_->loops[threads_->turn++ % threads_->loops.size()];
}

std::vector<Loop*> Loops::all() const {
    std::vector<Loop*> loops;
    for (const auto& loop : threads_->loops) loops.push_back(loop.get());
    return loops;
}

void Loops::start(std::function<Task<void>()> work) {
    start(std::move(work), [](std::exception_ptr failure) {
        if (failure) report(failure);
    });
}

void Loops::start(std::function<Task<void>()> work, std::function<void(std::exception_ptr)> done) {
    Loop& loop = next();
    loop.post([&loop, work = std::move(work), done = std::move(done)]() mutable {
        auto& errands = loop.parts().errands;
        const auto errand = errands.emplace(errands.end(), std::move(work));
        errand->job.emplace(errand->work());
        errand->job->when_done([&errands, errand, done = std::move(done)] {
            std::exception_ptr failure;
            try {
                errand->job->take();
            } catch (...) {
                failure = std::current_exception();
            }
            errands.erase(errand);
            done(failure);
        });
    });
}

void Loops::run_and_wait(std::function<Task<void>()> work) {
    if (serves_loops) throw std::logic_error("a thread that serves loops can't wait for one");
    auto failure = std::make_shared<std::promise<std::exception_ptr>>();
    auto result = failure->get_future();
    start(std::move(work), [failure](std::exception_ptr thrown) { failure->set_value(thrown); });
    if (const auto thrown = result.get()) std::rethrow_exception(thrown);
}

struct Timer::State {
    State(std::chrono::nanoseconds time, std::function<void()> done)
        : timer(Loop::current().parts().io, std::chrono::steady_clock::duration(time)),
          done(std::move(done)) {}
    asio::steady_timer timer;
    std::function<void()> done;
    bool dropped = false;
};

Timer::Timer(std::chrono::nanoseconds time, std::function<void()> done)
    : state_(std::make_shared<State>(time, std::move(done))) {
    state_->timer.async_wait([state = state_](const boost::system::error_code&) {
        if (!state->dropped) state->done();
    });
}

Timer::~Timer() {
    state_->dropped = true;
    state_->timer.cancel();
}

Task<void> sleep(std::chrono::nanoseconds time) {
    Gate over;
    const Timer timer(time, [&over] { over.open(); });
    co_await over;
}

std::shared_ptr<void> start_blocking(std::function<void()> work, std::function<void()> done) {
    Loop& loop = Loop::current();
    auto waiting = std::make_shared<std::function<void()>>(std::move(done));
    loop.parts().workers.run(
        [&loop, work = std::move(work), waiting = std::weak_ptr(waiting)]() mutable {
            work();
            work = nullptr;
            loop.post([waiting = std::move(waiting)] {
                if (const auto done = waiting.lock()) (*done)();
            });
        });
    return waiting;
}

}  // namespace ravo::net
