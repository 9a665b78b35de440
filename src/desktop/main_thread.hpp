// The thread that has the windows. Everything of GTK happens there; others ask it.
#pragma once

#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>

namespace ravo::desktop {

// Call both from main(), on the thread that becomes the main thread.
void enter_main_thread();
// From now on the main thread answers no questions.
void leave_main_thread();

bool is_main_thread();
// Soon, in the order of the calls.
void on_main_thread(std::function<void()> work);

namespace main_thread_detail {
bool wait_for(const std::function<bool()>& done);
}

// Waits for what `work` returns on the main thread. Nothing when the program ends meanwhile; `work`
// may still run then, so it must own what it uses.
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
