#include "core/files.hpp"

#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "core/clock.hpp"
#include "core/log.hpp"
#include "core/text.hpp"

namespace ravo::core {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kTemporary = ".tmp";

constexpr std::chrono::milliseconds kLastPatience{200};
std::atomic<bool> program_ends = false;

std::string fill(std::string_view text, const fs::path& path) {
    return replace_all(std::string(text), "{}", path.string());
}

bool write_all(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = ::write(descriptor, text.data(), text.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        text.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

// Writes and flushes a new file. Removes the file when that fails.
Result<void> fill_new_file(const Descriptor& file, const std::string& path, std::string_view text,
                           mode_t mode, const struct stat* old) {
    if (!file) return system_error(errno);
    if (old && ::fchown(*file, old->st_uid, old->st_gid) != 0) {
        // Only root may change the owner. Any other user becomes the owner of the new file.
    }
    if (::fchmod(*file, mode) == 0 && write_all(*file, text) && ::fsync(*file) == 0) return {};
    const Error error = system_error(errno);
    ::unlink(path.c_str());
    return error;
}

void flush_directory(const fs::path& directory) {
    const Descriptor opened(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (opened) ::fsync(*opened);
}

// Returns the file that a write to `path` reaches. Follows links, even if the last target is
// missing.
fs::path resolve_links(fs::path path) {
    for (int hops = 0; hops < 40; ++hops) {
        std::error_code error;
        const fs::path target = fs::read_symlink(path, error);
        if (error) break;
        path = target.is_absolute() ? target : path.parent_path() / target;
    }
    return path;
}

Result<void> set_aside(const fs::path& path) {
    std::string stamp = format_time(Clock::system().utc());
    std::erase_if(stamp, [](char c) { return c == ':' || c == '-'; });
    const fs::path aside = path.string() + ".invalid-" + stamp;
    // Adds a second name before the file is replaced, so that the file is never missing. File
    // systems without second names get a plain rename.
    if (::link(path.c_str(), aside.c_str()) != 0 && ::rename(path.c_str(), aside.c_str()) != 0)
        return wrap(fill("无法备份 {}", path), system_error(errno));
    log::warning("unreadable file set aside", {{"path", aside.string()}});
    return {};
}

enum class Old { Goes, IsSetAside };

Result<void> replace(const fs::path& path, std::string_view text, Access access,
                     const ReplaceTexts& texts, Old what_happens) {
    const fs::path target = resolve_links(path);
    struct stat old {};
    const bool exists = ::stat(target.c_str(), &old) == 0;
    if (exists && S_ISDIR(old.st_mode)) return Error{fill(texts.is_directory, path)};
    if (exists && !S_ISREG(old.st_mode)) return Error{fill(texts.is_special, path)};
    const mode_t mode = exists ? old.st_mode & (access == Access::OwnerOnly ? 0700 : 07777) : 0600;

    std::string temporary = target.string() + ".XXXXXX" + std::string(kTemporary);
    const Descriptor file(::mkostemps(temporary.data(), int(kTemporary.size()), O_CLOEXEC));
    if (auto written = fill_new_file(file, temporary, text, mode, exists ? &old : nullptr);
        !written)
        return wrap(fill(texts.cannot_write, temporary), written.error());
    Result<void> ready;
    if (what_happens == Old::IsSetAside) ready = set_aside(target);
    if (ready && ::rename(temporary.c_str(), target.c_str()) != 0)
        ready = wrap(fill(texts.cannot_replace, path), system_error(errno));
    if (!ready) {
        ::unlink(temporary.c_str());
        return ready;
    }
    flush_directory(target.parent_path());
    remove_leftovers(target.parent_path(), target.filename().string());
    return {};
}

}  // namespace

Result<std::string> read_file(const fs::path& path) {
    // O_NONBLOCK, because opening a pipe would otherwise wait for a program that writes into it.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!file) {
        const Error error = system_error(errno);
        std::error_code ignored;
        if (error.is(std::errc::no_such_file_or_directory) && fs::is_symlink(path, ignored))
            return Error{"the target of the link is missing"};
        return error;
    }
    std::string text;
    struct stat status {};
    if (::fstat(*file, &status) != 0) return system_error(errno);
    if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) return Error{"not a regular file"};
    if (status.st_size > 0) text.reserve(status.st_size + 1);
    char buffer[64 * 1024];
    for (;;) {
        const ssize_t got = ::read(*file, buffer, sizeof buffer);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return system_error(errno);
        if (got == 0) return text;
        text.append(buffer, static_cast<std::size_t>(got));
    }
}

Result<void> replace_file(const fs::path& path, std::string_view text, Access access,
                          const ReplaceTexts& texts) {
    return replace(path, text, access, texts, Old::Goes);
}

Result<void> replace_invalid_file(const fs::path& path, std::string_view text) {
    return replace(path, text, Access::OwnerOnly, {}, Old::IsSetAside);
}

void remove_leftovers(const fs::path& folder, std::string_view file) {
    const auto is_left = [&](std::string_view name) {
        constexpr std::size_t kRandom = 6;
        if (!name.ends_with(kTemporary)) return false;
        name.remove_suffix(kTemporary.size());
        const auto dot = name.rfind('.');
        return dot != 0 && dot != name.npos && name.size() == dot + 1 + kRandom &&
               (file.empty() || name.substr(0, dot) == file);
    };
    const auto latest = fs::file_time_type::clock::now() - std::chrono::minutes(1);
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code unknown;
        if (is_left(entry->path().filename().string()) &&
            entry->last_write_time(unknown) < latest && !unknown)
            fs::remove(entry->path(), unknown);
    }
}

bool is_entry(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

Result<void> make_directories(const fs::path& path) {
    std::error_code error;
    if (path.empty() || fs::is_directory(path, error)) return {};
    if (path.has_parent_path() && path.parent_path() != path)
        if (auto parent = make_directories(path.parent_path()); !parent) return parent;
    if (::mkdir(path.c_str(), 0700) == 0) return {};
    const Error failure = system_error(errno);
    if (fs::is_directory(path, error)) return {};  // another program has just created it
    return failure;
}

std::optional<FileStamp> FileStamp::of(const fs::path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) return std::nullopt;
    return FileStamp{status.st_ino, status.st_size,
                     status.st_mtim.tv_sec * 1'000'000'000LL + status.st_mtim.tv_nsec};
}

void FileLock::end_waits() {
    program_ends = true;
}

Result<FileLock> FileLock::acquire(const fs::path& lock_file, std::chrono::milliseconds patience) {
    using namespace std::chrono_literals;
    Descriptor file(::open(lock_file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file && errno == EISDIR)
        file = Descriptor(::open(lock_file.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!file) return system_error(errno);
    const auto start = std::chrono::steady_clock::now();
    // flock has no time limit of its own: it either fails at once or waits for ever.
    for (auto pause = 1ms; ::flock(*file, LOCK_EX | LOCK_NB) != 0;
         pause = std::min(2 * pause, 20ms)) {
        if (errno != EWOULDBLOCK && errno != EINTR) return system_error(errno);
        const auto limit = program_ends ? std::min(patience, kLastPatience) : patience;
        if (std::chrono::steady_clock::now() - start >= limit)
            return wrap(fmt::format("另一个程序正在使用 {}，请稍后再试", lock_file.string()),
                        system_error(ETIMEDOUT));
        std::this_thread::sleep_for(pause);
    }
    return FileLock(std::move(file));
}

Result<std::optional<FileLock>> FileLock::where_possible(const fs::path& lock_file,
                                                         std::chrono::milliseconds patience) {
    if (lock_file.has_parent_path())
        if (auto made = make_directories(lock_file.parent_path()); !made)
            return std::optional<FileLock>();
    auto lock = acquire(lock_file, patience);
    if (lock) return std::optional<FileLock>(std::move(*lock));
    for (const auto passing : {std::errc::timed_out, std::errc::too_many_files_open,
                               std::errc::too_many_files_open_in_system})
        if (lock.error().is(passing)) return lock.error();
    return std::optional<FileLock>();
}

}  // namespace ravo::core
