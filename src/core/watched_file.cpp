#include "core/watched_file.hpp"

#include <errno.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <mutex>

#include "core/descriptor.hpp"

namespace ravo::core {
namespace {

namespace fs = std::filesystem;

constexpr auto kLookAnyway = std::chrono::seconds(1);

// Listens to the operating system's reports on all watched files.
class Changes {
public:
    // Returns a number that stays the same until a watched file changes.
    std::uint64_t count() {
        const std::lock_guard lock(mutex_);
        const auto now = std::chrono::steady_clock::now();
        char events[4096];
        if (now >= next_look_ || ::read(*events_, events, sizeof events) > 0) {
            ++count_;
            next_look_ = now + kLookAnyway;
        }
        return count_;
    }

    // Returns false when the system can't watch the file. Call it before looking at the file.
    bool watch(const fs::path& file) {
        // Watching the file shows changes that are made through another name or a link. Watching
        // the folder shows when another file replaces it.
        constexpr auto kOfFile = IN_MODIFY | IN_CLOSE_WRITE | IN_ATTRIB;
        constexpr auto kOfFolder = IN_CREATE | IN_DELETE | IN_MOVE | IN_MOVE_SELF;
        const fs::path folder = file.has_parent_path() ? file.parent_path() : ".";
        return ::inotify_add_watch(*events_, folder.c_str(), kOfFolder) >= 0 &&
               (::inotify_add_watch(*events_, file.c_str(), kOfFile) >= 0 || errno == ENOENT);
    }

private:
    const Descriptor events_{::inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
    std::mutex mutex_;
    std::uint64_t count_ = 0;
    std::chrono::steady_clock::time_point next_look_;
};

Changes& changes() {
    static auto* const changes = new Changes;  // never destroyed, because other threads may use it
    return *changes;
}

struct Question {
    int holders = 0;
    std::optional<std::uint64_t> answer;
};
thread_local Question question;

std::uint64_t count_changes() {
    if (question.holders == 0) return changes().count();
    if (!question.answer) question.answer = changes().count();
    return *question.answer;
}

}  // namespace

std::optional<FileStamp> WatchedFile::stamp() const {
    const auto count = count_changes();
    const auto seen = seen_.copy();
    if (seen.changes == count) return seen.stamp;
    Seen now;
    if (changes().watch(path_)) now.changes = count;
    now.stamp = FileStamp::of(path_);
    seen_.write([&](Seen& seen) { seen = now; });
    return now.stamp;
}

OneQuestion::OneQuestion() {
    ++question.holders;
}

OneQuestion::~OneQuestion() {
    if (--question.holders == 0) question.answer.reset();
}

}  // namespace ravo::core
