#include "platform/logging.hpp"

#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <spdlog/async_logger.h>
#include <spdlog/details/null_mutex.h>
#include <spdlog/details/thread_pool.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/ansicolor_sink.h>
#include <spdlog/sinks/base_sink.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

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
        const auto day = std::chrono::floor<std::chrono::days>(event.time);
        if (!file_ || day != day_) {
            day_ = day;
            file_ = core::Descriptor(::open((log_file_.string() + "." + core::utc_day(day)).c_str(),
                                            O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
        }
        spdlog::memory_buf_t line;
        formatter_->format(event, line);
        // One call a line: both programs may write here. There is nobody to tell of a failure.
        [[maybe_unused]] const auto written = ::write(*file_, line.data(), line.size());
    }
    void flush_() override {}

    fs::path log_file_;
    core::Descriptor file_;
    std::chrono::sys_days day_;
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

class Pipeline : public log::Sink {
public:
    Pipeline(const fs::path& log_file, const core::Environment& environment)
        : writer_(std::make_shared<spdlog::details::thread_pool>(kQueuedEvents, 1)) {
        const bool plain = !environment.get("NO_COLOR").value_or("").empty();
        console_ = logger(std::make_shared<spdlog::sinks::ansicolor_stderr_sink_st>(
                              plain ? spdlog::color_mode::never : spdlog::color_mode::automatic),
                          "%H:%M:%S %^%l%$ %v", spdlog::pattern_time_type::local,
                          lowest_level(environment));
        file_ = logger(std::make_shared<DailyFile>(log_file),
                       R"({"timestamp":"%Y-%m-%dT%H:%M:%S.%fZ","level":"%l","target":"ravo",)"
                       R"("fields":%v})",
                       spdlog::pattern_time_type::utc, lowest_level(environment));
        before_ = log::set_sink(this);
    }
    // The writer finishes what is queued before it goes.
    ~Pipeline() override { log::set_sink(before_); }

    void write(log::Level level, std::string_view message,
               std::span<const log::Field> fields) override {
        constexpr spdlog::level::level_enum kLevels[] = {spdlog::level::debug, spdlog::level::info,
                                                         spdlog::level::warn, spdlog::level::err};
        const auto rank = kLevels[static_cast<int>(level)];
        if (!file_->should_log(rank)) return;
        std::string line(message);
        std::string object = "{\"message\":" + core::quoted(message);
        for (const auto& field : fields) {
            const std::string value = json_value(field);
            line += fmt::format(" {}={}", field.key, value);
            object += fmt::format(",\"{}\":{}", field.key, value);
        }
        console_->log(rank, line);
        file_->log(rank, object + "}");
    }

private:
    // More than that at once can only be a flood; then the oldest go, and nobody waits.
    static constexpr std::size_t kQueuedEvents = 2048;

    std::shared_ptr<spdlog::logger> logger(spdlog::sink_ptr sink, const std::string& pattern,
                                           spdlog::pattern_time_type time,
                                           spdlog::level::level_enum level) {
        auto logger = std::make_shared<spdlog::async_logger>(
            "ravo", std::move(sink), writer_, spdlog::async_overflow_policy::overrun_oldest);
        logger->set_formatter(std::make_unique<spdlog::pattern_formatter>(pattern, time));
        logger->set_level(level);
        return logger;
    }

    std::shared_ptr<spdlog::details::thread_pool> writer_;
    std::shared_ptr<spdlog::logger> console_;
    std::shared_ptr<spdlog::logger> file_;
    log::Sink* before_;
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
