// Tells at little cost whether a file has changed. Every request asks.
//
// The system tells of changes as they happen (inotify), and one question to it covers all watched
// files. They are looked at only after a change, and once a second in any case: the system does not
// hear what other machines do to a shared disk. Where it can't watch, each question looks at the
// file.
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

    // As FileStamp::of, for any thread.
    std::optional<FileStamp> stamp() const;

private:
    struct Seen {
        std::optional<std::uint64_t> changes;  // told of before the file was looked at
        std::optional<FileStamp> stamp;
    };

    const std::filesystem::path path_;
    mutable Guarded<Seen> seen_;
};

// While it lives, this thread asks the system once for all files. For work that never waits: an
// edit that is made meanwhile counts with the next question.
class OneQuestion {
public:
    OneQuestion();
    ~OneQuestion();
    OneQuestion(const OneQuestion&) = delete;
    OneQuestion& operator=(const OneQuestion&) = delete;
};

}  // namespace ravo::core
