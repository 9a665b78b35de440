// Finds out cheaply whether a file has changed. Every request does this.
//
// The operating system reports changes as they happen (inotify). One system call covers all watched
// files, and a file is only looked at after a change. Every second it is looked at anyway, because
// the system doesn't report changes that other machines make on a shared disk. A file that can't be
// watched is looked at each time.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "core/files.hpp"
#include "core/guarded.hpp"

namespace ravo::core {

class WatchedFile {
public:
    explicit WatchedFile(std::filesystem::path path) : path_(std::move(path)) {}

    // Returns the same as FileStamp::of. Any thread may call it.
    std::optional<FileStamp> stamp() const;

private:
    struct Seen {
        std::optional<std::uint64_t> changes;  // the count before the file was looked at
        std::optional<FileStamp> stamp;
    };

    const std::filesystem::path path_;
    mutable Guarded<Seen> seen_;
};

// While this object exists, its thread asks the system only once for all files. It is for work that
// doesn't wait: a change that is made meanwhile is only seen afterwards.
class OneQuestion {
public:
    OneQuestion();
    ~OneQuestion();
    OneQuestion(const OneQuestion&) = delete;
    OneQuestion& operator=(const OneQuestion&) = delete;
};

}  // namespace ravo::core
