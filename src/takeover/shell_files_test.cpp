#include "takeover/shell_files.hpp"

#include <gtest/gtest.h>

#include <random>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "platform/processes.hpp"
#include "platform/spawn.hpp"

namespace fs = std::filesystem;
using ravo::core::read_text, ravo::core::write_text;
using namespace ravo::takeover;
using Variables = std::map<std::string, std::string>;

namespace {

class ShellFilesTest : public testing::Test {
protected:
    void use_shell(const std::string& name) {
        user = {home.path(), {{"SHELL", "/bin/" + name}, {"HOME", home.path()}, {"PATH", path}}};
        file = home / (name == "fish" ? ".config/fish/config.fish" : "." + name + "rc");
    }

    // The variables that a new shell hands to the programs it starts.
    Variables in_new_shell(const std::string& shell) {
        // In a session of its own, because an interactive shell would take over our terminal.
        const auto finished =
            ravo::platform::run_hidden({"setsid",
                                        {"-w", shell, shell == "fish" ? "-c" : "-ic", "env -0"},
                                        {{"HOME", home.path()}, {"PATH", path}}},
                                       std::chrono::seconds(30));
        EXPECT_TRUE(finished && finished->succeeded());
        Variables variables;
        for (const auto line : ravo::core::split(finished->output, '\0'))
            if (const auto equals = line.find('='); equals != line.npos)
                variables.emplace(line.substr(0, equals), line.substr(equals + 1));
        return variables;
    }

    ravo::core::TempDir home{ravo::core::memory_folder()};
    const std::string path =
        ravo::core::Environment::from_process().get("PATH").value_or("/usr/bin:/bin");
    User user;
    fs::path file;
};

Variables random_variables() {
    const std::string_view pieces[] = {"'",     "\"", "\\", "\\'", "'\\''", "$HOME", "`id`",
                                       "$(id)", "!",  "#",  ";",   " ",     "\t",    "=",
                                       "{a,b}", "*",  "~",  "%s",  "&",     "|",     "中",
                                       "é",     "x",  "7",  "\\n", "\\\\",  "\x01",  "\x7f"};
    std::mt19937 random(20260105);
    Variables variables;
    for (int i = 0; i < 200; ++i) {
        std::string& value = variables["RANDOM_VALUE_" + std::to_string(i)];
        for (auto count = random() % 12; count > 0; --count)
            value += pieces[random() % std::size(pieces)];
    }
    return variables;
}

std::vector<std::string> names_of(const Variables& variables) {
    std::vector<std::string> names;
    for (const auto& [name, value] : variables) names.push_back(name);
    return names;
}

}  // namespace

TEST_F(ShellFilesTest, NewShellsHaveTheValuesAndAfterwardsTheirOldFile) {
    const Variables wanted = random_variables();
    for (const std::string shell : {"bash", "zsh", "fish"}) {
        use_shell(shell);
        if (!ravo::platform::find_command_on_path(shell, user.environment)) continue;
        const std::string original =
            std::string("# mine\n\n") +
            (shell == "fish" ? "set -gx LAST_LINE reached\n" : "export LAST_LINE=reached\n") +
            "true what to do\n";
        write_text(file, original);

        ASSERT_TRUE(set_user_env(user, wanted));
        const Variables seen = in_new_shell(shell);
        for (const auto& [name, value] : wanted) {
            EXPECT_EQ(seen.contains(name) ? seen.at(name) : "(not set)", value) << shell;
            EXPECT_EQ(read_user_env(user, name), value) << shell;
            EXPECT_EQ(user.environment.get(name), value);
        }

        ASSERT_TRUE(unset_user_env(user, names_of(wanted)));
        EXPECT_EQ(read_text(file), original);
        EXPECT_EQ(in_new_shell(shell)["LAST_LINE"], "reached") << shell;
        EXPECT_FALSE(user.environment.get("RANDOM_VALUE_0"));
    }
}

TEST_F(ShellFilesTest, OnlyLinesOfTheVariableChange) {
    const struct {
        const char *shell, *before, *after;
    } cases[] = {
        {"bash", "export PATH=/x\nexport FOO=old\n\n", "export PATH=/x\n\nexport FOO='it'\\''s'\n"},
        {"bash", "  export  FOO = 1\n# export FOO=1\nFOO=1\nexport FOOD=1\nexport FOO",
         "# export FOO=1\nFOO=1\nexport FOOD=1\nexport FOO='it'\\''s'\n"},
        {"zsh", "a\r\nb", "a\nb\nexport FOO='it'\\''s'\n"},
        {"fish", "set -U FOO x\nset -gx FOO\nset -xg FOO 'a b'\nset -x FOO 1\n",
         "set -U FOO x\nset -gx FOO\nset -gx FOO 'it'\\''s'\n"},
    };
    for (const auto& c : cases) {
        use_shell(c.shell);
        write_text(file, c.before);
        ASSERT_TRUE(set_user_env(user, {{"FOO", "it's"}}));
        EXPECT_EQ(read_text(file), c.after);
    }
}

TEST_F(ShellFilesTest, WhatElseALineDoesStays) {
    const struct {
        const char *shell, *before, *after;
    } cases[] = {
        {"bash", "export KEY=sk ORG=\"a b\" # work\n", "export ORG=\"a b\" # work\n"},
        {"bash", "  export KEY='a b'; export ORG=1\n", "  export ORG=1\n"},
        {"bash", "export KEY=; # none\n", ""},
        {"bash", "export KEY=\"$(pass \"my key\")\" ORG=1\n", "export ORG=1\n"},
        {"bash", "export KEY=1 && echo ready\n", ": && echo ready\n"},
        {"bash", "export KEY=\"a\nb\" \\\n  ORG=1\n", "export \\\n  ORG=1\n"},
        {"bash", "export KEY=1 KEY=2 SECOND=3\nexport SECOND=4 ORG=1\n", "export ORG=1\n"},
        {"bash", "export KEY=1;# don't\nalias ll='ls -l'\n", "alias ll='ls -l'\n"},
        {"fish", "set -gx KEY a b; set -gx ORG 1\n", "set -gx ORG 1\n"},
    };
    for (const auto& c : cases) {
        use_shell(c.shell);
        write_text(file, c.before);
        ASSERT_TRUE(unset_user_env(user, {"SECOND", "KEY"}));
        EXPECT_EQ(read_text(file), c.after) << c.before;
    }
    use_shell("bash");
    write_text(file, "export KEY=https://v.example; export PROXY=http://localhost:1\n");
    EXPECT_EQ(read_user_env(user, "KEY"), "https://v.example");
}

// What the user wrote around or into an assignment must still be a valid file without it.
TEST_F(ShellFilesTest, FilesStayValidWithoutTheUsersOwnAssignment) {
    const char* files[] = {
        "if true; then  # when at home\n    export KEY=1\nfi\n",
        "if false; then :; else\n  export KEY=1\n  export KEY=2\nfi\n",
        "set_key() {\n  export KEY=1\n}\n",
        "true && \\\n  export KEY=1\n",
        "export KEY=$(printf '%s' \\\n  \"a b\")\n",
        "export KEY=\"first # line\nsecond\"\n",
        "export KEY=$'it\\'s'  # isn't it\n",
        "if true; then\n  export KEY=1; fi\n",
        "export KEY=$(case $(hostname) in work*) echo a;; *) echo b;; esac)\n",
    };
    for (const std::string before : files) {
        use_shell("bash");
        write_text(file, before + "export LAST_LINE=reached\n");
        ASSERT_TRUE(unset_user_env(user, {"KEY"}));
        Variables seen = in_new_shell("bash");
        EXPECT_EQ(seen["LAST_LINE"], "reached") << before << "became\n" << read_text(file);
        EXPECT_FALSE(seen.contains("KEY")) << before;
    }
}

TEST_F(ShellFilesTest, AFileThatWouldBreakIsRefused) {
    use_shell("bash");
    const std::string before = "export KEY=$(case x in\n  x) echo a;;\nesac)\n";
    write_text(file, before);
    for (const auto& refused :
         {set_user_env(user, {{"KEY", "ours"}}), unset_user_env(user, {"KEY"})}) {
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error().message, file.string() + " 中的赋值无法安全改写，已中止写入");
    }
    EXPECT_EQ(read_text(file), before);
    EXPECT_FALSE(user.environment.get("KEY"));
    EXPECT_EQ(std::distance(fs::directory_iterator(home.path()), fs::directory_iterator()), 1);
}

TEST_F(ShellFilesTest, UnwritableNamesAndValuesChangeNothing) {
    use_shell("bash");
    write_text(file, "export FOO=1\n");
    const struct {
        std::string name, value, message;
    } cases[] = {
        {"A=1; id #", "x", "环境变量名不合法：A=1; id #"},
        {"", "x", "环境变量名不合法："},
        {"1A", "x", "环境变量名不合法：1A"},
        {"É", "x", "环境变量名不合法：É"},
        {"PROMPT_COMMAND", "id", "环境变量 PROMPT_COMMAND 决定终端运行什么，接管不能改写它"},
        {"ld_preload", "x", "环境变量 ld_preload 决定终端运行什么，接管不能改写它"},
        {"FOO", "a\nb", "环境变量 FOO 的值不能包含换行"},
        {"FOO", std::string("a\0b", 3), "环境变量 FOO 的值不能包含换行"},
    };
    for (const auto& c : cases) {
        const auto result = set_user_env(user, {{"BAR", "fine"}, {c.name, c.value}}, {"FOO"});
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().message, c.message);
        EXPECT_EQ(read_text(file), "export FOO=1\n");
        EXPECT_FALSE(user.environment.get("BAR"));
    }
}

TEST_F(ShellFilesTest, ChosenLinesGoAndTheLastOneCounts) {
    use_shell("bash");
    user.environment.set("KEY", "vendor");
    write_text(file, "export KEY=ours\nexport KEY=vendor\n");
    EXPECT_EQ(read_user_env(user, "KEY"), "vendor");
    ASSERT_TRUE(unset_user_env(
        user, {"KEY"}, [](const auto&, const std::string& value) { return value == "ours"; }));
    EXPECT_EQ(read_text(file), "export KEY=vendor\n");
    EXPECT_EQ(user.environment.get("KEY"), "vendor");
}

TEST_F(ShellFilesTest, TheFileStaysWhatItWas) {
    use_shell("zsh");
    write_text(home / "dotfiles/zshrc", "export KEY=secret\n");
    fs::permissions(home / "dotfiles/zshrc", fs::perms(0644));
    fs::create_symlink("dotfiles/zshrc", file);
    ASSERT_TRUE(set_user_env(user, {{"KEY", "ours"}}));
    write_text(file, "export KEY=new # mine\n");
    ASSERT_TRUE(set_user_env(user, {{"KEY", "again"}}));
    ASSERT_TRUE(set_user_env(user, {{"KEY", "again"}}));

    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_EQ(read_text(home / "dotfiles/zshrc"), "export KEY='again'\n");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0644));
    const fs::path copy = home / ".zshrc.ravo-backup";
    EXPECT_EQ(read_text(copy), "export KEY=secret\n# export KEY=new # mine\n");
    EXPECT_EQ(fs::status(copy).permissions(), fs::perms(0600));
}

TEST_F(ShellFilesTest, MissingAndUnreadableFiles) {
    use_shell("fish");
    EXPECT_TRUE(unset_user_env(user, {"FOO"}));
    EXPECT_FALSE(fs::exists(file));
    EXPECT_EQ(read_user_env(user, "FOO"), std::nullopt);
    EXPECT_TRUE(set_user_env(user, {{"FOO", "1"}}));
    EXPECT_EQ(read_text(file), "set -gx FOO '1'\n");

    use_shell("bash");
    fs::create_symlink("not/there/yet", file);
    const auto result = set_user_env(user, {{"FOO", "2"}});
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message, "无法读取 " + file.string());
    EXPECT_FALSE(unset_user_env(user, {"FOO"})) << "it may hold the variable";
}
