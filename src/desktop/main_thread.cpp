#include "desktop/main_thread.hpp"

#include <glib.h>

#include <atomic>
#include <thread>

namespace ravo::desktop {
namespace {

std::thread::id main_id;
std::atomic<bool> answers = false;

}  // namespace

void enter_main_thread() {
    main_id = std::this_thread::get_id();
    answers = true;
}

void leave_main_thread() {
    answers = false;
}

bool is_main_thread() {
    return std::this_thread::get_id() == main_id;
}

void on_main_thread(std::function<void()> work) {
    using Work = std::function<void()>;
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](void* work) -> gboolean {
            (*static_cast<Work*>(work))();
            return G_SOURCE_REMOVE;
        },
        new Work(std::move(work)), [](void* work) { delete static_cast<Work*>(work); });
}

bool main_thread_detail::wait_for(const std::function<bool()>& done) {
    while (answers)
        if (done()) return true;
    return false;
}

}  // namespace ravo::desktop
