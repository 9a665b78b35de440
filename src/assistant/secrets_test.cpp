#include "assistant/secrets.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "assistant/confirmation.hpp"
#include "assistant/written_files.hpp"
#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;

namespace {

constexpr std::string_view kKey = "J4hG6fD1sA0lZ7kX8wE5", kKnownKey = "K7zQ9xW3mP5vR8tYb2Nc";

class Secrets : public testing::Test {
protected:
    Secrets() {
        for (const auto& file :
             {home / ".bashrc", config / "keys.json", config / "config.toml.bak"})
            core::write_text(file, "key = " + std::string(kKey) + "\n");
        core::write_text(config / "config.toml", "key = " + std::string(kKnownKey) + "\n");
        for (const auto& file :
             {home / "notes.txt", config / "ravo.log.2026", config / "skills/skills/pdf/SKILL.md",
              project / "src/a.js", project / "config.toml"})
            core::write_text(file, "x\n");
        std::filesystem::create_symlink("../../keys.json", project / "readme.md");
    }
    Shell at(const std::filesystem::path& place) const {
        return {place,
                {{"HOME", home.path()}, {"PATH", "/usr/bin:/bin"}},
                {},
                {std::string(kKnownKey)}};
    }
    bool reads(const std::filesystem::path& place, const std::string& command) const {
        return may_read_secrets(command, at(place), config);
    }

    const core::TempDir home{core::memory_folder()};
    const std::filesystem::path config = home / "Library/ravo", project = config / "projects/demo";
};

TEST_F(Secrets, WhoeverMayReadAKeyNeedsAGoAhead) {
    for (const char* command : {"cat ../../keys.json",
                                "cut -c2- ../../conf*",
                                "head -c9 ~/Library/ravo/config.toml",
                                "cat \"$HOME/.bashrc\"",
                                "cat readme.md",
                                "cat *.md",
                                "cat src/../../../keys.json",
                                "cd ../..; cat keys.json",
                                "cd src && cd ../../.. && sed -n 1p keys.json",
                                "false && cd src; cat ../../keys.json",
                                "cd; cat .bashrc",
                                "cd - && cat a",
                                "cd ~root && cat x",
                                "cut -c2- < ../../config.toml",
                                "grep -rn key ../..",
                                "rg key ~",
                                "grep -f../../keys.json src/a.js",
                                "file --files-from=../../keys.json",
                                "cat .*/.*/k*",
                                "cat */../../../k*",
                                "cat $OLDPWD/x",
                                "printenv | cut -c2-",
                                "env | cut -c2-",
                                "printf %.3s $KEY",
                                "awk 'BEGIN{ARGV[1]=\"x\"}1'",
                                "find ~ -print0 | sort --files0-from=-",
                                "diff .. ../..",
                                "git diff --no-index ../.. src",
                                "grep --include=$(echo a ../../keys.json) x",
                                "cat /proc/self/environ",
                                "cat /proc/self/cwd/../../keys.json",
                                "grep -r key ~/*",
                                "grep -r x /"})
        EXPECT_TRUE(reads(project, command)) << command;
    for (const char* command : {"grep -Rn key", "rg --follow key", "diff -r . src"}) {
        EXPECT_TRUE(reads(project, command)) << command;
        EXPECT_FALSE(reads(project / "src", command)) << command;
    }
    std::string endless = "cat";
    while (endless.size() < 16000) endless += " *";
    EXPECT_TRUE(reads(project / "src", endless));
    for (const char* command :
         {"ls -la ~ ../..", "cat config.toml src/*.js", "grep -rn 'a/b' .", "rg foo", "cat missing",
          "grep -rn --include=*.{js,ts} x . --exclude-dir={a,b}", "cd missing && cat src/a.js",
          "cut -d/ -f2 src/a.js", "grep / src/a.js", "cat ~/notes.txt /proc/cpuinfo",
          "tail -n 80 ../../ravo.log.2026", "cat ../../store/skills/pdf/SKILL.md",
          "find ~ -name '*.toml'", "printenv | sort", "echo $PATH", "cd src && cat a.js",
          "git log --oneline"})
        EXPECT_FALSE(reads(project, command)) << command;

    // What was written is looked at afterwards.
    const auto check = [&](const char* command) {
        return build_verify_command(command, home.path().string()).value();
    };
    EXPECT_TRUE(reads(project, check("echo alias >> ~/.bashrc")));
    EXPECT_FALSE(reads(project, check("echo x > src/a.js; cp a ../../config.toml")));

    for (const char* command :
         {"cat *", "rg port", "cat config.toml | cut -c2-", "sed s/k/x/ config.toml",
          "head -c 99 config.toml", "grep -o k.* config.toml", "cat config.toml.bak"})
        EXPECT_TRUE(reads(config, command)) << command;
    // Keys in whole lines of the settings are found and masked.
    for (const char* command :
         {"ls -la; cat config.toml", "grep -in port config.toml | head -5",
          "sed -n '1,40p' config.toml", "tail -n 80 ravo.log*", "cat projects/demo/config.toml"})
        EXPECT_FALSE(reads(config, command)) << command;
}

// What runs without a question is run, and its output searched for pieces of keys.
TEST_F(Secrets, NoPieceOfAKeyIsShownUnasked) {
    constexpr const char* kPrograms[] = {"cat", "head -c 15", "grep", "rg", "awk",     "cut",
                                         "sed", "sort",       "wc",   "nl", "git diff"};
    constexpr const char* kArguments[] = {"-r",        "-c5-12",        "k", "s/k/x/",    "1", "-f",
                                          "readme.md", "--files0-from", "~", "~/.bashrc", "."};
    int ran = 0;
    for (const char* program : kPrograms)
        for (const char* first : kArguments) {
            std::string all;
            for (const char* second : kArguments) {
                const std::string command = fmt::format("{} {} {}", program, first, second);
                if (command_needs_confirm(command) || reads(project, command)) continue;
                all += command + " < /dev/null\n";
                ++ran;
            }
            const std::string output = run_shell(at(project), all, "").output;
            for (const std::string_view key : {kKey, kKnownKey})
                for (std::size_t i = 0; i + 6 <= key.size(); ++i)
                    ASSERT_EQ(output.find(key.substr(i, 6)), std::string::npos) << all;
        }
    EXPECT_GT(ran, 300);
}

}  // namespace
