#include "platform/logging.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "core/testing.hpp"
#include "core/text.hpp"

using namespace ravo;
using namespace ravo::platform;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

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
    core::log::info("nobody listens any more");

    const std::string day = core::utc_day(core::Clock::system().utc());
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

TEST_F(Logging, ListensToTheWishedLevel) {
    {
        const auto logging = init_logging(log_file, {{"RAVO_LOG_LEVEL", "debug"}}).value();
        core::log::debug("heard");
    }
    EXPECT_THAT(newest_text(), HasSubstr("heard"));
}

TEST_F(Logging, SaysHowManyEventsAStoppedTerminalCost) {
    int terminal[2];
    ASSERT_EQ(::pipe(terminal), 0);
    const int own_errors = ::dup(STDERR_FILENO);
    ::dup2(terminal[1], STDERR_FILENO);
    ::close(terminal[1]);

    constexpr std::uint64_t kEvents = 50;
    auto logging = init_logging(log_file, {}).value();
    const std::string text(1'000'000, 'x');
    for (std::uint64_t i = 0; i < kEvents; ++i) core::log::info("event", {{"text", text}});
    std::thread reader([&] {
        std::string read(text.size(), ' ');
        while (::read(terminal[0], read.data(), read.size()) > 0) {
        }
    });
    logging.reset();
    ::dup2(own_errors, STDERR_FILENO);
    reader.join();
    ::close(own_errors);
    ::close(terminal[0]);

    const std::string written = newest_text();
    std::uint64_t events = 0, lost = 0;
    for (const auto line : core::split(core::trim(written), '\n')) {
        const auto event = core::parsed(line);
        const auto count = core::as_count(core::find(&event, "fields", "count"));
        events += count ? 0 : 1;
        lost += count.value_or(0);
    }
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

    // A name without a day is judged by its last change: now.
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
