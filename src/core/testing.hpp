// Helpers for the tests of all folders: a temporary folder, a clock that can be set, a readable
// log.
#pragma once

#include <stdlib.h>

#include <deque>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "core/clock.hpp"
#include "core/guarded.hpp"
#include "core/json.hpp"
#include "core/log.hpp"

namespace ravo::core {

// Returns a folder in memory, or the usual temporary folder when there is none. Tests use it as a
// second file system, and because flushing is fast there.
inline std::filesystem::path memory_folder() {
    const std::filesystem::path shared = "/dev/shm";
    return std::filesystem::is_directory(shared) ? shared : std::filesystem::temp_directory_path();
}

class TempDir {
public:
    explicit TempDir(const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
        std::string name = (parent / "ravo-test-XXXXXX").string();
        path_ = mkdtemp(name.data());
    }
    ~TempDir() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const std::filesystem::path& name) const {
        return path_ / name;
    }

private:
    std::filesystem::path path_;
};

inline std::string read_text(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void write_text(const std::filesystem::path& path, std::string_view text) {
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

class FakeClock : public Clock {
public:
    explicit FakeClock(std::string_view start = "2026-01-05T09:30:00Z")
        : utc_(*parse_time(start)) {}

    UtcTime utc() const override { return utc_.copy(); }
    SteadyTime steady() const override { return steady_.copy(); }
    void advance(std::chrono::nanoseconds by) {
        utc_.write([&](UtcTime& time) { time += by; });
        steady_.write([&](SteadyTime& time) {
            time += std::chrono::duration_cast<SteadyTime::duration>(by);
        });
    }

private:
    Guarded<UtcTime> utc_;
    Guarded<SteadyTime> steady_;
};

// Collects all events that are logged while it exists, each as "message key=value key=value".
class LogCapture {
public:
    LogCapture() : before_(log::set_sink(&lines_)) {}
    ~LogCapture() { log::set_sink(before_); }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    std::vector<std::string> lines() const { return lines_.lines.copy(); }
    bool has(std::string_view part) const {
        for (const auto& line : lines())
            if (line.find(part) != std::string::npos) return true;
        return false;
    }

private:
    struct Lines : log::Sink {
        void write(log::Level, std::string_view message,
                   std::span<const log::Field> fields) override {
            std::string line(message);
            for (const auto& field : fields)
                line += " " + std::string(field.key) + "=" + field.text();
            lines.write([&](auto& lines) { lines.push_back(std::move(line)); });
        }
        Guarded<std::vector<std::string>> lines;
    };
    // Never destroyed, because another thread may still be writing to it.
    static Lines& new_lines() {
        static std::deque<Lines> all;
        return all.emplace_back();
    }

    Lines& lines_ = new_lines();
    log::Sink* const before_;
};

// Reads JSON that the test itself wrote, so it must be valid.
inline json::value parsed(std::string_view text) {
    return parse_json(text).value();
}

}  // namespace ravo::core
