#include "takeover/shell_files.hpp"

#include <gtest/gtest.h>

#include <random>
#include <set>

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

    // A takeover that needs these variables, and its end.
    auto take(const Variables& variables, const std::vector<std::string>& cleared = {}) {
        std::vector<std::string> names = cleared;
        for (const auto& [name, value] : variables) {
            names.push_back(name);
            written.emplace(name, value);
        }
        return write_user_env(user, names, {variables, cleared, programs, true}, ours);
    }
    auto give_back(const std::vector<std::string>& names) {
        return write_user_env(user, names, {{}, {}, programs, false}, ours);
    }

    std::set<std::pair<std::string, std::string>> written;
    const PickLine ours = [this](const std::string& name, const std::string& value) {
        return written.contains({name, value});
    };
    ravo::core::TempDir home{ravo::core::memory_folder()};
    const fs::path programs = home / "our programs";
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
            (shell == "fish" ? "set -gx RANDOM_VALUE_7 mine\nset -gx LAST_LINE reached\n"
                             : "export RANDOM_VALUE_7=mine\nexport LAST_LINE=reached\n") +
            "true what to do";
        write_text(file, original);

        ASSERT_TRUE(take(wanted));
        const Variables seen = in_new_shell(shell);
        for (const auto& [name, value] : wanted) {
            EXPECT_EQ(seen.contains(name) ? seen.at(name) : "(not set)", value) << shell;
            EXPECT_EQ(read_user_env(user, name), value) << shell;
            EXPECT_EQ(user.environment.get(name), value);
        }
        EXPECT_TRUE(seen.at("PATH").ends_with(":" + programs.string())) << shell;

        ASSERT_TRUE(give_back(names_of(wanted)));
        EXPECT_EQ(read_text(file), original);
        EXPECT_EQ(in_new_shell(shell)["LAST_LINE"], "reached") << shell;
        EXPECT_FALSE(user.environment.get("RANDOM_VALUE_0"));
    }
}

// The user's own KEY is out of force meanwhile, and everything else in his file goes on.
TEST_F(ShellFilesTest, TheUsersOwnLinesComeBackByteForByte) {
    const std::string files[] = {
        "",
        "\n",
        "export KEY=1",
        "  export  KEY = 1 # mine\n\n\n",
        "export OTHER=1 KEY=2\n",
        "export KEY=1; export KEY=2; # don't\nalias ll='ls -l'\n",
        "export KEY=1;# don't\n",
        "export KEY=1 && echo ready\n",
        "export KEY=1 \\\n    OTHER=2 \\\n    MORE=3\n",
        "export KEY=\"a\n\nb\" OTHER='c d' # e\n",
        "export KEY=1 OTHER=\"a\nb\"\n",
        "export KEY=\"first # line\nsecond\"\n",
        "export KEY=$'it\\'s'  # isn't it\n",
        "export KEY=$(printf '%s' \\\n  \"a b\")\n",
        "export KEY=$(case $(hostname) in work*) echo a;; *) echo b;; esac)\n",
        "if true; then  # when at home\n    export KEY=1\nfi\n",
        "if true; then\n  export KEY=1; fi\n",
        "if false; then :; else\n  export KEY=1\n  export KEY=2\nfi",
        "set_key() {\n  export KEY=1\n}\nset_key\n",
        "true && \\\n  export KEY=1\n",
        "KEY=1\nexport KEY\n",
        "export OTHER=1\r\nexport KEY=1\r\n",
    };
    use_shell("bash");
    for (const auto& original : files) {
        write_text(file, original);
        ASSERT_TRUE(take({{"OURS", "1"}}, {"KEY"})) << original;
        const std::string meanwhile = read_text(file);
        Variables seen = in_new_shell("bash");
        EXPECT_EQ(seen["OURS"], "1") << meanwhile;
        EXPECT_FALSE(seen.contains("KEY")) << meanwhile;
        EXPECT_EQ(seen.contains("OTHER"), original.find("OTHER") != original.npos &&
                                              original.find("OTHER=\"a\n") == original.npos)
            << meanwhile;
        ASSERT_TRUE(take({{"OURS", "2"}, {"KEY", "3"}}));
        EXPECT_EQ(in_new_shell("bash")["KEY"], "3");
        ASSERT_TRUE(give_back({"OURS", "KEY"}));
        EXPECT_EQ(read_text(file), original) << meanwhile;
    }
    fs::remove(file);
    ASSERT_TRUE(take({{"OURS", "1"}}));
    ASSERT_TRUE(give_back({"OURS"}));
    EXPECT_FALSE(fs::exists(file));
}

// No shell tells here whether a file makes sense, so any text counts as one.
TEST_F(ShellFilesTest, AnyTextComesBack) {
    const std::string_view pieces[] = {"export KEY=", "export OTHER=",
                                       "KEY=1",       "set ",
                                       "\n",          "\n",
                                       "\r\n",        " ",
                                       "\t",          "'",
                                       "\"",          "\\",
                                       "$(",          ")",
                                       "`",           "#",
                                       " # ",         ";",
                                       ";;",          "&&",
                                       "=",           "x",
                                       ":",           "{",
                                       "}",           "${",
                                       "then\n"};
    user = {home.path(), {}};
    file = home / ".zshrc";
    std::mt19937 random(20260105);
    for (int i = 0; i < 3000 && !HasFailure(); ++i) {
        std::string text;
        for (auto count = random() % 30; count > 0; --count)
            text += pieces[random() % std::size(pieces)];
        write_text(file, text);
        ASSERT_TRUE(take({{"OURS", "1"}}, {"KEY"}));
        ASSERT_TRUE(take({{"KEY", "2"}}));
        const std::string meanwhile = read_text(file);
        ASSERT_TRUE(give_back({"OURS", "KEY"}));
        EXPECT_EQ(read_text(file), text) << "over\n" << meanwhile;
    }
}

TEST_F(ShellFilesTest, TheUsersLinesStandWhereTheyStood) {
    const struct {
        const char *shell, *before, *after;
    } cases[] = {
        {"bash", "export PATH=/x\nexport KEY=old\n\n",
         "export PATH=/x\n: # ravo # export KEY=old\n\n"},
        {"bash", "  export KEY=1 ORG=\"a b\" # work\n",
         "export ORG=\"a b\" # ravo #   export KEY=1 ORG=\"a b\" # work\n"},
        {"bash", "export KEY=\"a\nb\"\n", ": # ravo # export KEY=\"a\n: # ravo # b\"\n"},
        {"bash", "# export KEY=1\nKEY=1\nexport KEYS=1\n",
         "# export KEY=1\nKEY=1\nexport KEYS=1\n"},
        {"fish", "set -U KEY x\nset -gx KEY\nset -xg KEY a b; set -x ORG 1\n",
         "set -U KEY x\nset -gx KEY\n:; set -x ORG 1 # ravo # set -xg KEY a b; set -x ORG 1\n"},
    };
    for (const auto& c : cases) {
        use_shell(c.shell);
        write_text(file, c.before);
        ASSERT_TRUE(take({{"KEY", "it's"}}));
        const std::string text = read_text(file);
        EXPECT_EQ(text.substr(0, text.find(c.shell == std::string("fish") ? "set -gx KEY '"
                                                                          : "export KEY='")),
                  c.after);
        ASSERT_TRUE(give_back({"KEY"}));
        EXPECT_EQ(read_text(file), c.before);
    }
}

TEST_F(ShellFilesTest, WhatTheUserEditedMeanwhileStays) {
    const struct {
        const char *before, *from, *to, *after;
    } cases[] = {
        {"export KEY=1", "# ravo # export KEY=1\n", "# ravo # export KEY=2\nalias a=b\n",
         "export KEY=2\nalias a=b"},
        {"export KEY=1\n", ": # ravo # export KEY=1\n", "", ""},
        {"a=1\n", "export KEY='ours'\n", "export KEY='ours'\nexport KEY=mine\n",
         "a=1\nexport KEY=mine\n"},
        {"a=1\n", "export KEY='ours'\n", "export KEY=\"ours\"\n", "a=1\nexport KEY=\"ours\"\n"},
        {"export KEY=1 ORG=a\n", "export ORG=a #", "export ORG=b #",
         "export KEY=1 ORG=a\nexport ORG=b\n"},
        {"a=1", "export KEY='ours'\n", "export KEY='ours'\nalias a=b\n", "a=1\nalias a=b\n"},
        {"a=1\n", "export KEY='ours'\n", "if true; then\n  export KEY='ours'\nfi\n",
         "a=1\nif true; then\n:\nfi\n"},
        {"export KEY=\"a\n\nb\"\n", "# ravo # \n", "# ravo #\n", "export KEY=\"a\n\nb\"\n"},
    };
    use_shell("bash");
    for (const auto& c : cases) {
        write_text(file, c.before);
        ASSERT_TRUE(take({{"KEY", "ours"}}));
        std::string text = read_text(file);
        const auto place = text.find(c.from);
        ASSERT_NE(place, text.npos) << text;
        write_text(file, text.replace(place, std::string(c.from).size(), c.to));
        ASSERT_TRUE(give_back({"KEY"}));
        EXPECT_EQ(read_text(file), c.after);
    }
}

TEST_F(ShellFilesTest, AFileThatWouldBreakIsRefused) {
    use_shell("bash");
    const std::string before = "export KEY=$(case x in\n  x) echo a;;\nesac)\n";
    write_text(file, before);
    const auto refused = take({{"KEY", "ours"}});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().message, file.string() + " 中的赋值无法安全改写，已中止写入");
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
        const auto result = take({{"BAR", "fine"}, {c.name, c.value}}, {"FOO"});
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().message, c.message);
        EXPECT_EQ(read_text(file), "export FOO=1\n");
        EXPECT_FALSE(user.environment.get("BAR"));
    }
}

TEST_F(ShellFilesTest, TheFileStaysWhatItWas) {
    use_shell("zsh");
    write_text(home / "dotfiles/zshrc", "export KEY=secret\n");
    write_text(home / ".zshrc.ravo-backup", "of an earlier version");
    fs::permissions(home / "dotfiles/zshrc", fs::perms(0644));
    fs::create_symlink("dotfiles/zshrc", file);
    ASSERT_TRUE(take({{"KEY", "ours"}}));
    ASSERT_TRUE(take({{"KEY", "again"}}));
    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0644));
    EXPECT_EQ(read_user_env(user, "KEY"), "again");
    EXPECT_EQ(read_text(home / ".zshrc.ravo-backup"), "of an earlier version");
}

TEST_F(ShellFilesTest, MissingAndUnreadableFiles) {
    use_shell("fish");
    EXPECT_TRUE(give_back({"FOO"}));
    EXPECT_FALSE(fs::exists(file));
    EXPECT_EQ(read_user_env(user, "FOO"), std::nullopt);

    use_shell("bash");
    fs::create_symlink("not/there/yet", file);
    const auto result = take({{"FOO", "2"}});
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message, "无法读取 " + file.string());
    EXPECT_FALSE(give_back({"FOO"})) << "it may hold the variable";
}
