// The one way in which this program reads, replaces and locks files.
//
// A replaced file is never seen half written and never missing, even when the program is killed
// meanwhile. A symbolic link stays a link. Only their owner can read files that hold keys.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/descriptor.hpp"
#include "core/error.hpp"

namespace ravo::core {

// The system's own error when the file cannot be read: `error.is(std::errc::
// no_such_file_or_directory)` alone means that there is none. A link whose target is missing is a
// file that can't be read: its disk may not be there yet. Pipes and devices are no files.
Result<std::string> read_file(const std::filesystem::path& path);

// What a failed replacement says; "{}" stands for the path.
struct ReplaceTexts {
    std::string_view cannot_write = "无法写入临时文件 {}";  // with the temporary path
    std::string_view is_directory = "目标路径是目录，拒绝替换 {}";
    std::string_view is_special = "目标不是普通文件，拒绝替换 {}";
    std::string_view cannot_replace = "无法替换 {}";
};

enum class Access {
    OwnerOnly,  // 0600 when new; an existing file keeps its owner's bits, others lose theirs
    AsBefore    // an existing file keeps all its bits, a new one gets 0600
};

Result<void> replace_file(const std::filesystem::path& path, std::string_view text,
                          Access access = Access::OwnerOnly, const ReplaceTexts& texts = {});

// The same for a file that makes no sense. It stays beside its successor, with ".invalid-" and the
// UTC time behind its name, which is logged as a warning.
Result<void> replace_invalid_file(const std::filesystem::path& path, std::string_view text);

// Removes the temporary files that killed programs left: those of one file, or all in the folder.
// What is younger than a minute may still be in use.
void remove_leftovers(const std::filesystem::path& folder, std::string_view file = {});

// Of any kind, also a link that leads nowhere.
bool is_entry(const std::filesystem::path& path);

// With all missing parents; what is created belongs to the owner alone (0700).
Result<void> make_directories(const std::filesystem::path& path);

// Tells whether a file is still the one that was last seen. Time alone is not enough: two saves
// can fall into one tick of the file system's clock.
struct FileStamp {
    ino_t inode = 0;
    off_t size = 0;
    std::int64_t modified_ns = 0;

    static std::optional<FileStamp> of(const std::filesystem::path& path);
    bool operator==(const FileStamp&) const = default;
};

// How long users wait for another program that uses a file, before they are told so.
constexpr std::chrono::milliseconds kPatience{10'000};

// An advisory lock between programs, held while the object lives. The lock is a file of its own,
// because the files that it guards are replaced while it is held. Waiting for it ends with
// std::errc::timed_out.
class FileLock {
public:
    static Result<FileLock> acquire(const std::filesystem::path& lock_file,
                                    std::chrono::milliseconds patience = kPatience);
    // File systems without locks exist, and a directory that can't be written to may still be read:
    // there one goes on without a lock. What may be over in a moment is a failure.
    static Result<std::optional<FileLock>> where_possible(
        const std::filesystem::path& lock_file, std::chrono::milliseconds patience = kPatience);

    // For a program that is about to end: from now on, no wait in it takes longer than a moment.
    static void end_waits();

private:
    explicit FileLock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace ravo::core
