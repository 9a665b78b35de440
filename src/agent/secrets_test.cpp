#include "agent/secrets.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::agent;

namespace {

TEST(Secrets, WhoeverMayReadAKeyNeedsAGoAhead) {
    const core::TempDir home;
    const auto config = home / "Library/ravo";
    const auto project = config / "projects/demo";
    for (const auto& file :
         {home / ".bashrc", home / "notes.txt", config / "config.toml", config / "ravo.log.2026",
          config / "store/skills/pdf/SKILL.md", project / "src/a.js", project / "config.toml"})
        core::write_text(file, "x");
    std::filesystem::create_symlink("../../config.toml", project / "readme.md");
    const auto reads = [&](const std::filesystem::path& place, const char* command) {
        return may_read_secrets(command, {place, {{"HOME", home.path()}}}, config);
    };

    for (const char* command : {"cat ../../config.toml",
                                "cut -c2- ../../conf*",
                                "head -c9 ~/Library/ravo/config.toml",
                                "cat \"$HOME/.bashrc\"",
                                "cat readme.md",
                                "cat *.md",
                                "cat src/../../../config.toml",
                                "cd ../..; cat config.toml",
                                "cd src && cd ../../.. && sed -n 1p config.toml",
                                "false && cd src; cat ../../config.toml",
                                "cd; cat .bashrc",
                                "cd - && cat config.toml",
                                "cd ~root && cat x",
                                "cut -c2- < ../../config.toml",
                                "grep -rn key ../..",
                                "rg key ~",
                                "grep -f../../config.toml src/a.js",
                                "file --files-from=../../config.toml",
                                "cat .*/.*/c*",
                                "cat */../../../c*",
                                "cat $OLDPWD/x",
                                "cat /proc/self/environ",
                                "grep -r x /"})
        EXPECT_TRUE(reads(project, command)) << command;
    for (const char* command :
         {"ls -la ~ ../..", "cat config.toml src/*.js", "grep -rn 'a/b' .", "rg foo", "cat missing",
          "cut -d/ -f2 src/a.js", "grep / src/a.js", "cat ~/notes.txt /proc/cpuinfo",
          "tail -n 80 ../../ravo.log.2026", "cat ../../store/skills/pdf/SKILL.md",
          "find ~ -name '*.toml'", "cd src && cat a.js", "git log --oneline"})
        EXPECT_FALSE(reads(project, command)) << command;

    for (const char* command : {"cat config.toml", "cat *", "rg port", "sort<config.toml"})
        EXPECT_TRUE(reads(config, command)) << command;
    for (const char* command : {"ls -la", "tail -n 80 ravo.log*", "cat projects/demo/config.toml"})
        EXPECT_FALSE(reads(config, command)) << command;
}

}  // namespace
