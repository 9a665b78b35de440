#include "platform/logging.hpp"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <pty.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "core/descriptor.hpp"
#include "core/files.hpp"
#include "core/testing.hpp"
#include "core/text.hpp"

using namespace ravo;
using namespace ravo::platform;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Sends standard error to another file as long as this object exists.
class ErrorsTo {
public:
    explicit ErrorsTo(core::Descriptor file) : own_(::dup(STDERR_FILENO)) {
        ::dup2(*file, STDERR_FILENO);
    }
    ~ErrorsTo() { ::dup2(*own_, STDERR_FILENO); }

private:
    const core::Descriptor own_;
};

struct Logging : testing::Test {
    std::string newest_text() { return core::read_text(latest_log_file(log_file).value()); }

    core::TempDir home;
    std::filesystem::path log_file = home / "logs/ravo.log";
};

TEST_F(Logging, WritesOneJsonObjectALineIntoTheFileOfTheDay) {
    {
        const auto logging = init_logging(log_file, {{"NO_COLOR", "1"}}).value();
        core::log::debug("too quiet");
        core::log::warning("key \"a\" spent", {{"left", -1}, {"share", 0.5}, {"on", true}});
        core::log::error("bad answer", {{"body", "line\nbreak {} \xff"}});
    }
    core::log::info("the listener has gone");

    const std::string day = core::utc_day(core::Clock::system().utc());
    core::write_text(log_file.string() + ".2999-01-01", "written before the clock was put back");
    EXPECT_EQ(latest_log_file(log_file), log_file.string() + "." + day);
    const std::string text = newest_text();
    const auto end = text.find('\n');
    const auto first = core::parsed(text.substr(0, end));
    const auto second = core::parsed(text.substr(end));
    EXPECT_EQ(core::write_compact(*core::find(&first, "fields")),
              R"({"message":"key \"a\" spent","left":-1,"share":0.5,"on":true})");
    EXPECT_EQ(core::as_text(core::find(&first, "level")), "warning");
    EXPECT_TRUE(core::parse_time(*core::as_text(core::find(&first, "timestamp"))));
    EXPECT_EQ(core::as_text(core::find(&second, "fields", "body")), "line\nbreak {} \xEF\xBF\xBD");
}

TEST_F(Logging, ARemovedFileIsMadeAnew) {
    auto logging = init_logging(log_file, {}).value();
    core::log::info("before");
    while (!latest_log_file(log_file) || newest_text().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    std::filesystem::remove(*latest_log_file(log_file));
    core::log::info("after");
    logging.reset();
    EXPECT_THAT(newest_text(), HasSubstr("after"));
}

TEST_F(Logging, AFullFileGrowsNoMore) {
    const std::string today = log_file.string() + "." + core::utc_day(core::Clock::system().utc());
    constexpr std::uintmax_t kFull = 1024 * 1024 * 1024;
    core::write_text(today, "");
    std::filesystem::resize_file(today, kFull);
    for (int i = 0; i < 3; ++i) {
        const auto logging = init_logging(log_file, {}).value();
        core::log::info("the first portion", {{"long", std::string(1000, 'x')}});
    }
    const auto size = std::filesystem::file_size(today);
    EXPECT_GT(size, kFull) << "the file says why it ends";
    EXPECT_LT(size, kFull + 1000);
}

TEST_F(Logging, ListensToTheWishedLevel) {
    {
        const auto logging = init_logging(log_file, {{"RAVO_LOG_LEVEL", "debug"}}).value();
        core::log::debug("heard");
    }
    EXPECT_THAT(newest_text(), HasSubstr("heard"));
}

TEST_F(Logging, ATerminalMayHearLessThanTheFile) {
    const auto terminal = home / "terminal";
    {
        const ErrorsTo there{core::Descriptor(::open(terminal.c_str(), O_WRONLY | O_CREAT, 0600))};
        const auto logging = init_logging(log_file, {}, core::log::Level::Warning).value();
        core::log::info("quiet");
        core::log::warning("loud");
    }
    EXPECT_THAT(core::read_text(terminal), AllOf(HasSubstr("loud"), Not(HasSubstr("quiet"))));
    EXPECT_THAT(newest_text(), AllOf(HasSubstr("loud"), HasSubstr("quiet")));
}

TEST_F(Logging, KeepsToItselfWhatOutsidersAndUsersPutIntoTexts) {
    const struct {
        std::string told, written;
    } cases[] = {
        {"GET https://me:secret@host.example/v1 failed", "GET https://host.example/v1 failed"},
        {"http://a@b@c, http://d/@e mail@host", "http://c, http://d/@e mail@host"},
        {"clear \xC2\x9B"
         "2J, \xC2\xA9 stays",
         "clear \xC2\x9B"
         "2J, \xC2\xA9 stays"},
        {std::string(100'000, 'x'), std::string(4096, 'x') + "…"},
    };
    {
        const auto logging = init_logging(log_file, {}).value();
        for (const auto& c : cases) core::log::info("event", {{"text", c.told}});
    }
    const std::string text = newest_text();
    const auto lines = core::split(core::trim(text), '\n');
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const auto event = core::parsed(lines[i]);
        EXPECT_EQ(core::as_text(core::find(&event, "fields", "text")), cases[i].written);
    }
    EXPECT_THAT(text, HasSubstr("clear \\u009b2J"));
}

// When no program reads standard error, events still reach the file, and callers never wait.
TEST_F(Logging, GoesOnWithoutATerminalThatStandsStill) {
    using Ends = int[2];  // for reading and for writing
    const struct {
        const char* name;
        int (*open)(Ends& ends);
    } cases[] = {
        {"pipe", [](Ends& ends) { return ::pipe(ends); }},
        {"terminal",
         [](Ends& ends) { return ::openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr); }},
    };
    for (const auto& c : cases) {
        Ends ends;
        ASSERT_EQ(c.open(ends), 0);
        const core::Descriptor reader(ends[0]);
        const core::TempDir logs;
        constexpr std::size_t kEvents = 1000;
        {
            const ErrorsTo terminal{core::Descriptor(ends[1])};
            const auto logging = init_logging(logs / "ravo.log", {}).value();
            for (std::size_t i = 0; i < kEvents; ++i)
                core::log::info("event", {{"text", std::string(1000, 'x')}});
        }
        const auto written = core::read_text(latest_log_file(logs / "ravo.log").value());
        EXPECT_EQ(core::split(core::trim(written), '\n').size(), kEvents) << c.name;
    }
}

TEST_F(Logging, SaysHowManyEventsAStoppedDiskCost) {
    const std::string day = core::utc_day(core::Clock::system().utc());
    const std::string disk = log_file.string() + "." + day;
    ASSERT_TRUE(core::make_directories(log_file.parent_path()));
    ASSERT_EQ(::mkfifo(disk.c_str(), 0600), 0);
    const core::Descriptor reader(::open(disk.c_str(), O_RDWR));

    const ErrorsTo nobody{core::Descriptor(::open("/dev/null", O_WRONLY))};
    constexpr std::uint64_t kEvents = 20'000;
    auto logging = init_logging(log_file, {}).value();
    for (std::uint64_t i = 0; i < kEvents; ++i)
        core::log::info("event", {{"text", std::string(4000, 'x')}});
    std::string written;
    std::uint64_t events = 0, lost = 0;
    std::thread reading([&] {
        std::string piece(64 * 1024, ' ');
        while (events + lost < kEvents) {
            written.append(piece, 0, ::read(*reader, piece.data(), piece.size()));
            for (std::size_t end; (end = written.find('\n')) != written.npos;
                 written.erase(0, end + 1)) {
                const auto event = core::parsed(written.substr(0, end));
                const auto count = core::as_count(core::find(&event, "fields", "count"));
                events += count ? 0 : 1;
                lost += count.value_or(0);
            }
        }
    });
    logging.reset();
    reading.join();
    EXPECT_GT(lost, 0u);
    EXPECT_EQ(events + lost, kEvents);
}

TEST_F(Logging, RemovesWhatIsTooOld) {
    for (const char* suffix : {".2025-06-02", ".2025-06-03", ".old", "x"})
        core::write_text(log_file.string() + suffix, "");
    std::filesystem::create_directories(log_file.string() + ".2020-01-01");
    const core::FakeClock june_10th("2025-06-10T12:00:00Z");

    EXPECT_EQ(prune_logs(log_file, 0, june_10th), 0u);
    EXPECT_EQ(prune_logs(log_file, 4'000'000'000, june_10th), 0u);
    EXPECT_EQ(prune_logs(log_file, 7, june_10th), 1u);
    EXPECT_FALSE(std::filesystem::exists(log_file.string() + ".2025-06-02"));

    // This file has no day in its name, so its last change counts, which is now.
    core::FakeClock later;
    later.advance(core::Clock::system().utc() - later.utc() + std::chrono::days(8));
    EXPECT_EQ(prune_logs(log_file, 7, later), 2u);
    EXPECT_TRUE(std::filesystem::exists(log_file.string() + "x"));
}

TEST_F(Logging, TailReadsBackAsFarAsItMust) {
    EXPECT_THAT(tail_log(log_file, 5).value(), IsEmpty());
    core::write_text(log_file.string() + ".2025-05-31", "old\n");
    core::write_text(log_file.string() + ".2025-06-01", "one\r\n\nthree");
    EXPECT_THAT(tail_log(log_file, 9).value(), ElementsAre("one", "", "three"));
    EXPECT_THAT(tail_log(log_file, 2).value(), ElementsAre("", "three"));
    EXPECT_THAT(tail_log(log_file, 0).value(), IsEmpty());

    const std::string long_line(100'000, 'x');
    core::write_text(log_file.string() + ".2025-06-02", "a\nb\n" + long_line + "\nc\n");
    EXPECT_THAT(tail_log(log_file, 1).value(), ElementsAre("c"));
    EXPECT_THAT(tail_log(log_file, 3).value(), ElementsAre("b", long_line, "c"));
}

}  // namespace
