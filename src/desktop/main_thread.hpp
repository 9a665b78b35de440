// Only the main thread may use GTK. Other threads give it work through these functions.
#pragma once

#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>

namespace ravo::desktop {

// Call this and leave_main_thread() in main(). The calling thread becomes the main thread.
void enter_main_thread();
// Makes ask_main_thread() return nothing from now on.
void leave_main_thread();

bool is_main_thread();
// Runs `work` soon on the main thread. The order of the calls is kept.
void on_main_thread(std::function<void()> work);

namespace main_thread_detail {
bool wait_for(const std::function<bool()>& done);
}

// Runs `work` on the main thread and returns its result. Returns nothing when the program ends
// meanwhile. `work` may still run then, so it must own everything that it uses.
template <class Work>
std::optional<std::invoke_result_t<Work&>> ask_main_thread(Work work) {
    using Value = std::invoke_result_t<Work&>;
    if (is_main_thread()) return work();
    const auto promise = std::make_shared<std::promise<Value>>();
    auto result = promise->get_future();
    on_main_thread([promise, work = std::move(work)]() mutable { promise->set_value(work()); });
    const bool answered = main_thread_detail::wait_for([&] {
        return result.wait_for(std::chrono::milliseconds(100)) == std::future_status::ready;
    });
    if (!answered) return std::nullopt;
    return result.get();
}

}  // namespace ravo::desktop
