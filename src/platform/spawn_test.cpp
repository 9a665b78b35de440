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
    const int open_file = ::open("/dev/null", O_RDONLY);  // inherited by a careless program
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
    // 0, 1, 2 and the directory that ls reads.
    EXPECT_EQ(finished.output,
              directory.path().string() + "\nno input\na 'b' $c\n4\ny\n$(echo; two) words\n");
    EXPECT_EQ(finished.error_output, "");
}

TEST(Spawn, AnOverdueCommandEndsWithAllItsChildren) {
    const core::TempDir directory;
    Command command = shell("echo begun; (sleep 0.3; touch late) & sleep 30");
    command.directory = directory.path();
    const auto before = std::chrono::steady_clock::now();
    const auto finished = run_hidden(command, 100ms).value();
    EXPECT_TRUE(finished.timed_out);
    EXPECT_EQ(finished.exit_status, std::nullopt);
    EXPECT_EQ(finished.output, "begun\n");
    EXPECT_LT(std::chrono::steady_clock::now() - before, 5s);
    std::this_thread::sleep_for(400ms);
    EXPECT_FALSE(std::filesystem::exists(directory / "late"));

    // Silent, but still running.
    EXPECT_TRUE(run_hidden(shell("exec >&- 2>&-; sleep 30"), 100ms)->timed_out);
}

TEST(Spawn, WhatCannotStartIsAnError) {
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
