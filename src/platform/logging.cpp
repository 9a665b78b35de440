#include "platform/logging.hpp"

#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <spdlog/details/null_mutex.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/ansicolor_sink.h>
#include <spdlog/sinks/base_sink.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <deque>
#include <fstream>
#include <mutex>
#include <thread>

#include "core/descriptor.hpp"
#include "core/files.hpp"
#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::platform {
namespace {

namespace fs = std::filesystem;
namespace log = core::log;

// Used by the writing thread alone.
class DailyFile : public spdlog::sinks::base_sink<spdlog::details::null_mutex> {
public:
    explicit DailyFile(fs::path log_file) : log_file_(std::move(log_file)) {}

private:
    void sink_it_(const spdlog::details::log_msg& event) override {
        constexpr std::size_t kBlock = 64 * 1024;
        const auto day = std::chrono::floor<std::chrono::days>(event.time);
        if (!file_ || day != day_) {
            flush_();
            day_ = day;
            file_ = core::Descriptor(::open((log_file_.string() + "." + core::utc_day(day)).c_str(),
                                            O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
        }
        formatter_->format(event, lines_);
        if (lines_.size() >= kBlock) flush_();
    }
    // Whole lines in one call: both programs may write here. There is nobody to tell of a failure.
    void flush_() override {
        if (lines_.size() == 0) return;
        [[maybe_unused]] const auto written = ::write(*file_, lines_.data(), lines_.size());
        lines_.clear();
    }

    fs::path log_file_;
    core::Descriptor file_;
    std::chrono::sys_days day_;
    spdlog::memory_buf_t lines_;
};

spdlog::level::level_enum lowest_level(const core::Environment& environment) {
    const std::string name = environment.get("SPDLOG_LEVEL").value_or("");
    const auto level = spdlog::level::from_str(name);  // "off" for what it doesn't know
    return level == spdlog::level::off && name != "off" ? spdlog::level::info : level;
}

std::string json_value(const log::Field& field) {
    const std::string text = field.text();
    const bool is_text = std::holds_alternative<std::string_view>(field.value);
    return is_text ? core::quoted(core::to_utf8(text)) : text;
}

struct Event {
    Event(spdlog::level::level_enum level, std::string_view message,
          std::span<const log::Field> fields)
        : level(level), line(message), object("{\"message\":" + core::quoted(message)) {
        for (const auto& field : fields) {
            const std::string value = json_value(field);
            line += fmt::format(" {}={}", field.key, value);
            object += fmt::format(",\"{}\":{}", field.key, value);
        }
        object += "}";
    }
    std::size_t size() const { return line.size() + object.size(); }
    spdlog::details::log_msg as(const std::string& text) const {
        return {time, {}, "ravo", level, text};
    }

    spdlog::level::level_enum level;
    spdlog::log_clock::time_point time = spdlog::log_clock::now();
    std::string line;    // for the terminal
    std::string object;  // for the file
};

class Pipeline : public log::Sink {
public:
    Pipeline(const fs::path& log_file, const core::Environment& environment)
        : lowest_level_(lowest_level(environment)),
          console_(environment.get("NO_COLOR").value_or("").empty() ? spdlog::color_mode::automatic
                                                                    : spdlog::color_mode::never),
          file_(log_file) {
        console_.set_formatter(std::make_unique<spdlog::pattern_formatter>(
            "%H:%M:%S %^%l%$ %v", spdlog::pattern_time_type::local));
        file_.set_formatter(std::make_unique<spdlog::pattern_formatter>(
            R"({"timestamp":"%Y-%m-%dT%H:%M:%S.%fZ","level":"%l","target":"ravo","fields":%v})",
            spdlog::pattern_time_type::utc));
        writer_ = std::thread([this] { write_events(); });
        before_ = log::set_sink(this);
    }
    // The writer finishes what is waiting before it goes.
    ~Pipeline() override {
        log::set_sink(before_);
        {
            std::lock_guard lock(mutex_);
            ended_ = true;
        }
        wake_.notify_one();
        writer_.join();
    }

    void write(log::Level level, std::string_view message,
               std::span<const log::Field> fields) override {
        constexpr spdlog::level::level_enum kLevels[] = {spdlog::level::debug, spdlog::level::info,
                                                         spdlog::level::warn, spdlog::level::err};
        const auto rank = kLevels[static_cast<int>(level)];
        if (rank < lowest_level_) return;
        Event event(rank, message, fields);
        {
            std::lock_guard lock(mutex_);
            if (waiting_bytes_ >= kMostWaiting) {
                ++lost_;
                return;
            }
            waiting_bytes_ += event.size();
            waiting_.push_back(std::move(event));
        }
        wake_.notify_one();
    }

private:
    // So much waits only when the disk or the terminal has stopped; then new events go, because
    // nobody may wait for them.
    static constexpr std::size_t kMostWaiting = 16 * 1024 * 1024;

    void write_events() {
        for (;;) {
            std::deque<Event> events;
            std::uint64_t lost = 0;
            {
                std::unique_lock lock(mutex_);
                wake_.wait(lock, [&] { return ended_ || !waiting_.empty(); });
                if (waiting_.empty()) return;
                events.swap(waiting_);
                waiting_bytes_ = 0;
                lost = std::exchange(lost_, 0);
            }
            if (lost > 0)
                events.emplace_back(spdlog::level::warn, "log events lost",
                                    std::array{log::Field("count", lost)});
            // A terminal can stand still, so the file comes first.
            for (const Event& event : events) file_.log(event.as(event.object));
            file_.flush();
            for (const Event& event : events) console_.log(event.as(event.line));
        }
    }

    const spdlog::level::level_enum lowest_level_;

    // The writer's own.
    spdlog::sinks::ansicolor_stderr_sink_st console_;
    DailyFile file_;

    std::mutex mutex_;  // guards what follows
    std::condition_variable wake_;
    std::deque<Event> waiting_;
    std::size_t waiting_bytes_ = 0;
    std::uint64_t lost_ = 0;
    bool ended_ = false;

    std::thread writer_;
    log::Sink* before_ = nullptr;
};

struct LogFile {
    fs::path path;
    std::string suffix;  // what follows the name that all of them share
};

std::vector<LogFile> log_files(const fs::path& log_file) {
    std::vector<LogFile> files;
    const std::string name = log_file.filename();
    const fs::path directory = log_file.has_parent_path() ? log_file.parent_path() : ".";
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(directory, error)) {
        const std::string found = entry.path().filename();
        if (!name.empty() && found.starts_with(name) && entry.is_regular_file(error))
            files.push_back({entry.path(), found.substr(name.size())});
    }
    return files;
}

// The day in the name, else that of the last change.
std::optional<core::UtcTime> written_at(const LogFile& file) {
    if (!file.suffix.empty())
        if (const auto day = core::parse_time(file.suffix.substr(1) + "T00:00:00Z")) return day;
    const auto stamp = core::FileStamp::of(file.path);
    if (!stamp) return std::nullopt;
    return core::UtcTime(std::chrono::nanoseconds(stamp->modified_ns));
}

}  // namespace

core::Result<std::unique_ptr<log::Sink>> init_logging(const fs::path& log_file,
                                                      const core::Environment& environment) {
    if (auto made = core::make_directories(log_file.parent_path()); !made) return made.error();
    return std::make_unique<Pipeline>(log_file, environment);
}

std::size_t prune_logs(const fs::path& log_file, std::uint32_t retention_days,
                       const core::Clock& clock) {
    using std::chrono::days, std::chrono::floor;
    if (retention_days == 0) return 0;
    const auto oldest_kept = floor<days>(clock.utc()) - days(retention_days);
    std::size_t removed = 0;
    for (const LogFile& file : log_files(log_file)) {
        if (!file.suffix.empty() && file.suffix.front() != '.') continue;
        const auto written = written_at(file);
        if (!written || floor<days>(*written) >= oldest_kept) continue;
        std::error_code error;
        if (fs::remove(file.path, error)) ++removed;
        if (error)
            log::warning("删除过期日志失败",
                         {{"error", error.message()}, {"path", file.path.string()}});
    }
    return removed;
}

std::optional<fs::path> latest_log_file(const fs::path& log_file) {
    const auto files = log_files(log_file);
    const auto newest = std::ranges::max_element(files, {}, &LogFile::suffix);
    if (newest == files.end()) return std::nullopt;
    return newest->path;
}

core::Result<std::vector<std::string>> tail_log(const fs::path& log_file, std::size_t lines) {
    const auto newest = latest_log_file(log_file);
    if (!newest) return std::vector<std::string>();
    std::ifstream file(*newest, std::ios::binary);
    file.seekg(0, std::ios::end);
    const std::int64_t size = file.tellg();
    if (!file) return core::system_error(errno);
    if (size == 0) return std::vector<std::string>();

    // Log files can be large: read from the end, further back until there are lines enough.
    for (std::int64_t window = 64 * 1024;; window *= 4) {
        const std::int64_t start = std::max<std::int64_t>(size - window, 0);
        std::string text(size - start, '\0');
        file.seekg(start);
        if (!file.read(text.data(), static_cast<std::streamsize>(text.size())))
            return core::system_error(errno);
        text = core::to_utf8(text);
        if (text.ends_with('\n')) text.pop_back();
        auto parts = core::split(text, '\n');
        if (start > 0) parts.erase(parts.begin());  // it may be cut
        if (start > 0 && parts.size() < lines) continue;
        if (parts.size() > lines) parts.erase(parts.begin(), parts.end() - lines);
        std::vector<std::string> last;
        for (const auto part : parts)
            last.emplace_back(part.ends_with('\r') ? part.substr(0, part.size() - 1) : part);
        return last;
    }
}

}  // namespace ravo::platform
