#include "platform/spawn.hpp"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "core/testing.hpp"
#include "platform/processes.hpp"

using namespace ravo;
using namespace ravo::platform;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

Command shell(std::string script, core::Environment environment = {{"PATH", "/usr/bin:/bin"}}) {
    return {"sh", {"-c", std::move(script)}, std::move(environment)};
}

TEST(Spawn, KeepsStatusAndBothStreams) {
    const auto finished = run_hidden(shell("echo out; echo err >&2; exit 3")).value();
    EXPECT_EQ(finished.exit_status, 3);
    EXPECT_EQ(finished.output, "out\n");
    EXPECT_EQ(finished.error_output, "err\n");

    const auto killed = run_hidden(shell("kill -9 $$"), 10s).value();
    EXPECT_EQ(killed.exit_status, std::nullopt);
    EXPECT_FALSE(killed.timed_out);
}

TEST(Spawn, AChildSeesWhatItIsGivenAndNothingElse) {
    const core::TempDir directory;
    const int open_file = ::open("/dev/null", O_RDONLY);  // the child must not inherit it
    ::signal(SIGPIPE, SIG_IGN);
    Command command = shell(
        "pwd; read line || echo no input; echo $NAME; ls /proc/self/fd | wc -l; "
        "yes | head -1; echo \"$1\"",
        {{"PATH", "/usr/bin:/bin"}, {"NAME", "a 'b' $c"}});
    command.arguments.insert(command.arguments.end(), {"sh", "$(echo; two) words"});
    command.directory = directory.path();
    const auto finished = run_hidden(command, 10s).value();
    ::signal(SIGPIPE, SIG_DFL);
    ::close(open_file);
    // ls must see four files: 0, 1, 2 and the folder that it reads.
    EXPECT_EQ(finished.output,
              directory.path().string() + "\nno input\na 'b' $c\n4\ny\n$(echo; two) words\n");
    EXPECT_EQ(finished.error_output, "");
}

TEST(Spawn, AnOverdueCommandEnds) {
    // The second command closes its output, but still runs.
    for (const char* script : {"sleep 30", "exec >&- 2>&-; sleep 30"}) {
        const auto before = std::chrono::steady_clock::now();
        const auto finished = run_hidden(shell(script), 100ms).value();
        EXPECT_TRUE(finished.timed_out) << script;
        EXPECT_EQ(finished.exit_status, std::nullopt) << script;
        EXPECT_LT(std::chrono::steady_clock::now() - before, 20s) << script;
    }
}

// Counts the processes that run `sleep` with this number. No other test uses the same number.
int sleepers(const std::string& seconds) {
    int count = 0;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        const std::string name = entry.path().filename();
        if (name.find_first_not_of("0123456789") != std::string::npos) continue;
        const auto command = command_line(std::stoul(name));
        count += !command.empty() && command.back() == seconds;
    }
    return count;
}

TEST(Spawn, AStoppedCommandLeavesNothingBehind) {
    const std::string seconds = "31" + std::to_string(::getpid());
    // One child moves to another process group, another one closes its output.
    const std::string script = "timeout " + seconds + " sleep " + seconds + " & (sleep " + seconds +
                               " >&- 2>&- &) ; echo begun; sleep " + seconds;
    for (int i = 0; i < 20; ++i) {
        std::string output;
        std::chrono::steady_clock::time_point asked;
        Watch watch{10s};
        watch.output = [&](std::string_view piece) { output += piece; };
        watch.stop = [&] {
            if (output.empty() || sleepers(seconds) < 3) return false;
            asked = std::chrono::steady_clock::now();
            return true;
        };
        const auto finished = run_hidden(shell(script), watch).value();
        EXPECT_TRUE(finished.stopped);
        EXPECT_FALSE(finished.timed_out);
        EXPECT_EQ(finished.exit_status, std::nullopt);
        EXPECT_EQ(output, "begun\n");
        EXPECT_EQ(finished.output, "");
        EXPECT_LT(std::chrono::steady_clock::now() - asked, 20s);
    }
    for (int i = 0; i < 1000 && sleepers(seconds) > 0; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(sleepers(seconds), 0);
}

// A program that has left the session of its command keeps the output open.
TEST(Spawn, DoesNotWaitForProgramsThatHaveLeft) {
    const core::TempDir directory;
    const auto left = directory / "left";
    Command command = shell("echo begun; setsid sh -c 'echo $$ > new; mv new left; sleep 30' &");
    command.directory = directory.path();
    const auto finished =
        run_hidden(command, Watch{.stop = [&] { return std::filesystem::exists(left); }}).value();
    const pid_t still_runs = std::stoi(core::read_text(left));
    EXPECT_TRUE(finished.stopped);
    EXPECT_EQ(finished.output, "begun\n");
    EXPECT_EQ(::kill(-still_runs, SIGKILL), 0);
}

TEST(Spawn, WhatCannotStartIsAnError) {
    EXPECT_TRUE(
        run_hidden(shell(std::string("echo a\0b", 8))).error().is(std::errc::invalid_argument));

    EXPECT_TRUE(run_hidden({"no-such-program", {}, {{"PATH", "/bin"}}})
                    .error()
                    .is(std::errc::no_such_file_or_directory));
    EXPECT_TRUE(run_hidden({"/dev/null", {}, {}}).error().is(std::errc::permission_denied));
}

TEST(Spawn, GitNeverAsks) {
    const Command git = hidden_git({"fetch"}, {{"GIT_ASKPASS", "window"}, {"HOME", "/h"}});
    EXPECT_EQ(git.program, "git");
    EXPECT_EQ(git.environment, (core::Environment{{"GCM_INTERACTIVE", "never"},
                                                  {"GIT_ASKPASS", "echo"},
                                                  {"GIT_TERMINAL_PROMPT", "0"},
                                                  {"HOME", "/h"}}));
}

}  // namespace
