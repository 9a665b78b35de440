#include "platform/login_item.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

#include "core/testing.hpp"
#include "platform/spawn.hpp"

using namespace ravo;
using testing::HasSubstr;

TEST(LoginItem, IsAnEntryThatDesktopsCanRead) {
    const core::TempDir home;
    const core::Environment environment = {{"PATH", "/usr/bin:/bin"}};
    const auto program = home / "a \"$b\"`\\ 100% & 中";
    const auto file = home / ".config/autostart/com.ravo.app.desktop";

    EXPECT_TRUE(platform::set_autostart_entry(false, program, home.path(), environment));
    ASSERT_TRUE(platform::set_autostart_entry(true, program, home.path(), environment));
    EXPECT_EQ(core::read_text(file), "[Desktop Entry]\nType=Application\nName=RAVO\nExec=\"" +
                                         home.path().string() +
                                         R"(/a \\"\\$b\\"\\`\\\\ 100%% & 中")" + "\n");
    ASSERT_TRUE(platform::set_autostart_entry(false, program, home.path(), environment));
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST(LoginItem, FollowsTheProgramAndKeepsWhatTheDesktopWrote) {
    const core::TempDir home;
    const auto file = home / ".config/autostart/com.ravo.app.desktop";
    ASSERT_TRUE(platform::correct_autostart("/new/ravo", home.path(), {}));
    EXPECT_FALSE(std::filesystem::exists(file));
    ASSERT_TRUE(platform::set_autostart_entry(true, "/old/ravo", home.path(), {}));
    core::write_text(file, core::read_text(file) + "X-GNOME-Autostart-enabled=false\n");
    ASSERT_TRUE(platform::correct_autostart("/new/ravo", home.path(), {}));
    EXPECT_THAT(core::read_text(file),
                testing::EndsWith("\nExec=\"/new/ravo\"\nX-GNOME-Autostart-enabled=false\n"));
}

TEST(LoginItem, IsALaunchAgentOnMacOs) {
    const core::TempDir home;
    const auto calls = home / "calls";
    core::write_text(home / "launchctl", "#!/bin/sh\necho \"$@\" >> " + calls.string() +
                                             "\necho ' in use ' >&2\n[ \"$1\" != \"$REFUSE\" ]\n");
    std::filesystem::permissions(home / "launchctl", std::filesystem::perms::owner_all);
    core::Environment environment = {{"PATH", home.path().string() + ":/usr/bin:/bin"}};
    const auto file = home / "Library/LaunchAgents/com.ravo.app.plist";
    const std::string domain = "gui/" + std::to_string(::getuid());

    environment.set("REFUSE", "bootout");
    ASSERT_TRUE(platform::set_launch_agent(true, "/a<b>&c", home.path(), environment));
    EXPECT_THAT(core::read_text(file), HasSubstr("        <string>/a&lt;b&gt;&amp;c</string>\n"));
    EXPECT_EQ(core::read_text(calls), "bootout " + domain + "/com.ravo.app\nbootstrap " + domain +
                                          " " + file.string() + "\n");
    environment.set("REFUSE", "bootstrap");
    EXPECT_EQ(platform::set_launch_agent(true, "/a", home.path(), environment).error().message,
              "launchctl bootstrap 失败: in use");
    ASSERT_TRUE(platform::set_launch_agent(false, "/a", home.path(), environment));
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_THAT(
        platform::set_launch_agent(true, "/a", home.path(), {{"PATH", "/nowhere"}}).error().message,
        HasSubstr("无法执行 launchctl: "));
}
