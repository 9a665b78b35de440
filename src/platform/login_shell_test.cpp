#include "platform/login_shell.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "platform/processes.hpp"

namespace ravo::platform {
namespace {

TEST(LoginShell, HasOneStartUpFile) {
    const struct {
        core::Environment environment;
        const char* file;
    } cases[] = {
        {{{"SHELL", "/usr/local/bin/bash"}}, "/home/me/.bashrc"},
        {{{"SHELL", "/opt/homebrew/bin/fish"}}, "/home/me/.config/fish/config.fish"},
        {{{"SHELL", "/bin/fish"}, {"XDG_CONFIG_HOME", "/etc/me"}}, "/etc/me/fish/config.fish"},
        {{{"SHELL", "/bin/sh"}}, "/home/me/.zshrc"},
        {{{"SHELL", "bash"}}, "/home/me/.zshrc"},
        {{{"SHELL", "/bin/zsh"}, {"ZDOTDIR", "/etc/me"}}, "/etc/me/.zshrc"},
        {{}, "/home/me/.zshrc"}};
    for (const auto& c : cases) EXPECT_EQ(shell_rc_path(c.environment, "/home/me"), c.file);
}

// As for a program that the desktop started.
TEST(LoginShell, ZshTellsItsFolder) {
    const core::TempDir home;
    core::Environment environment{{"PATH", "/usr/bin:/bin"}};
    const auto zsh = find_command_on_path("zsh", environment);
    if (!zsh) GTEST_SKIP() << "zsh is not installed";
    environment.set("SHELL", zsh->string());
    complete_zsh_folder(environment, home.path());
    EXPECT_EQ(environment.get("ZDOTDIR"), std::nullopt);
    core::write_text(home / ".zshenv", "echo hello\nZDOTDIR=$HOME/zsh\n");
    complete_zsh_folder(environment, home.path());
    EXPECT_EQ(environment.get("ZDOTDIR"), (home / "zsh").string());
}

}  // namespace
}  // namespace ravo::platform
