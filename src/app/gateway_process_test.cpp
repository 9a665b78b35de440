#include "platform/processes.hpp"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <thread>

#include "app/gateway_process.hpp"
#include "core/testing.hpp"
#include "platform/spawn.hpp"

using namespace ravo;
using namespace ravo::app;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

// A directory with a program that has our program's name. With "serve", it runs until it is ended.
struct Processes : testing::Test {
    Processes() {
        fs::copy_file("/bin/cat", cli);
        ::mkfifo((directory / "serve").c_str(), 0600);
        fs::current_path(directory.path());
    }
    ~Processes() override {
        stop_detached(directory.path());
        fs::current_path(before);
    }

    std::uint32_t start(const fs::path& program, const fs::path& config_dir,
                        const std::string& command = "serve") {
        const core::Environment environment = {{"RAVO_CONFIG_DIR", config_dir}};
        return static_cast<std::uint32_t>(
            platform::start_detached({program, {command, "serve"}, environment}).value());
    }
    void write_pid(std::string_view text) { core::write_text(pid_file, text); }

    const fs::path before = fs::current_path();
    core::TempDir directory;
    const fs::path cli = directory / "ravo-cli";
    const fs::path pid_file = directory / "gateway.pid";
};

TEST_F(Processes, ADetachedGatewayIsStartedOnceAndCanBeStopped) {
    ASSERT_TRUE(spawn_detached(directory.path(), {}, cli));
    const std::string pid = core::read_text(pid_file);
    EXPECT_THAT(platform::command_line(std::stoul(pid)), ElementsAre(cli.string(), "serve"));
    EXPECT_TRUE(is_pid_file_alive(directory.path()));
    ASSERT_TRUE(spawn_detached(directory.path(), {}, core::Error{"not needed"}));
    EXPECT_EQ(core::read_text(pid_file), pid);

    stop_detached(directory.path());
    EXPECT_THAT(platform::command_line(std::stoul(pid)), IsEmpty());
    EXPECT_FALSE(fs::exists(pid_file));
}

TEST_F(Processes, APidFileThatNamesAnotherProcessIsStale) {
    fs::copy_file("/bin/cat", directory / "other");
    const std::uint32_t stranger = start(directory / "other", directory.path());
    for (const bool stop : {false, true}) {
        write_pid(std::to_string(stranger));
        if (stop) stop_detached(directory.path());
        EXPECT_FALSE(is_pid_file_alive(directory.path()));
        EXPECT_FALSE(fs::exists(pid_file));
    }
    EXPECT_FALSE(platform::command_line(stranger).empty());
    platform::kill_pid(stranger);
    EXPECT_TRUE(platform::command_line(stranger).empty());
}

TEST_F(Processes, OnlyAProcessIdIsReadFromThePidFile) {
    const std::string pid = std::to_string(start(cli, directory.path()));
    for (const std::string& good : {" " + pid + "\n", "+" + pid}) {
        write_pid(good);
        EXPECT_TRUE(is_pid_file_alive(directory.path())) << good;
    }
    for (const std::string& bad :
         {std::string(), std::string("+"), "++" + pid, "-" + pid, std::string("0"), pid + "a",
          std::string("2147483648"), std::string("4294967295")}) {
        write_pid(bad);
        EXPECT_FALSE(is_pid_file_alive(directory.path())) << bad;
        EXPECT_TRUE(fs::exists(pid_file)) << bad;
    }
    write_pid(pid);
}

TEST_F(Processes, NoIdMeansMoreThanOneProcess) {
    // If one of these ids meant all processes, the signal would end this test.
    platform::kill_pid(0);
    platform::kill_pid(4294967295);
    EXPECT_THAT(platform::command_line(0), IsEmpty());
    EXPECT_THAT(platform::command_line(4294967295), IsEmpty());
}

TEST_F(Processes, StoppingEndsGatewaysOnTheseSettingsAndNothingElse) {
    fs::create_directory(directory / "other");
    ::mkfifo((directory / "me").c_str(), 0600);
    const std::uint32_t in_terminal = start(cli, ".");
    const std::uint32_t other_settings = start(cli, directory / "other");
    const std::uint32_t other_command = start(cli, directory.path(), "me");
    stop_detached(directory.path());
    EXPECT_THAT(platform::command_line(in_terminal), IsEmpty());
    for (const auto pid : {other_settings, other_command}) {
        EXPECT_FALSE(platform::command_line(pid).empty());
        platform::kill_pid(pid);
    }
}

TEST(GatewayProcess, TheCommandLineProgramStandsBesideTheDesktopProgram) {
    const core::TempDir directory;
    EXPECT_EQ(locate_cli_exe(directory / "ravo").error().message,
              "未找到 ravo-cli（应与主程序同目录）");
    core::write_text(directory / "ravo-cli", "");
    EXPECT_EQ(*locate_cli_exe(directory / "ravo"), directory / "ravo-cli");
    EXPECT_EQ(*locate_cli_exe(directory / "copy"), directory / "copy");
}

TEST(CommandSearch, FindsRegularFilesInTheOrderOfThePath) {
    const core::TempDir home;
    fs::create_directories(home / "a/codex");  // a directory, not a program
    core::write_text(home / "b/codex", "");
    core::write_text(home / "c/codex", "");
    const auto in = [&](std::string_view name) { return (home / name).string(); };
    const core::Environment environment = {{"PATH", in("a") + ":" + in("b") + ":" + in("c")}};
    EXPECT_EQ(platform::find_command_on_path(" codex ", environment), home / "b/codex");
    EXPECT_EQ(platform::find_command_on_path("claude", environment), std::nullopt);
    EXPECT_EQ(platform::find_command_on_path(" ", environment), std::nullopt);
    EXPECT_EQ(platform::find_command_on_path("codex", {}), std::nullopt);

    EXPECT_THAT(platform::default_cli_search_paths("codex", home.path()),
                ElementsAre(home / ".local/bin/codex", "/usr/local/bin/codex",
                            "/opt/homebrew/bin/codex", home / ".npm-global/bin/codex"));
    core::write_text(home / ".nvm/versions/node/v20/bin/codex", "");
    core::write_text(home / ".nvm/versions/node/v22/bin/codex", "");
    fs::create_directories(home / ".nvm/versions/node/v18");
    EXPECT_EQ(platform::default_cli_search_paths("codex", home.path()).size(), 5u);
    EXPECT_THAT(platform::default_cli_search_paths("codex", ""), IsEmpty());
}

TEST(PrepareProcess, AllowsAsManyConnectionsAsTheSystemDoes) {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = 256;
    ::setrlimit(RLIMIT_NOFILE, &limit);
    platform::prepare_process();
    ::getrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(limit.rlim_cur, limit.rlim_max);
}

}  // namespace
