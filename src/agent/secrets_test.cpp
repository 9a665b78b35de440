/*
 * Checks which command lines may_read_secrets holds back, with a home, a configuration folder and
 * a project built in a temporary folder. The commands are judged as text and not run, but the
 * judgement looks at real files, so these have to be there first. The same command can get another
 * answer in another folder, which is why the lists are tied to the place where they would run.
 */
#include "agent/secrets.hpp"

#include <gtest/gtest.h>

#include "agent/written_files.hpp"
#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::agent;

namespace {

TEST(Secrets, WhoeverMayReadAKeyNeedsAGoAhead) {
    const core::TempDir home;
    // No part of this path below the home begins with a dot, so what is secret in it is so by the
    // rule for the configuration, not by the one for hidden files.
    const auto config = home / "Library/ravo";
    const auto project = config / "projects/demo";
    for (const auto& file :
         {home / ".bashrc", home / "notes.txt", config / "config.toml", config / "config.toml.bak",
          config / "keys.json", config / "ravo.log.2026", config / "store/skills/pdf/SKILL.md",
          project / "src/a.js", project / "config.toml"})
        core::write_text(file, "x");
    // The target is read from the link's own folder: two levels up from projects/demo lies
    // keys.json. "cat readme.md" and "cat *.md" must both see through the harmless name.
    std::filesystem::create_symlink("../../keys.json", project / "readme.md");
    // Each command gets a shell of its own, so no cd carries over to the next. HOME is the only
    // variable that is set.
    const auto reads = [&](const std::filesystem::path& place, const char* command) {
        return may_read_secrets(command, {place, {{"HOME", home.path()}}}, config);
    };

    // Some lines reach a key and others are merely uncertain, such as "cd -" or "$OLDPWD". In
    // "false && cd src; cat ../../keys.json" the path leads to the keys only from the first
    // folder; from src it would be projects/keys.json, which doesn't exist. The first folder must
    // therefore stay in the list after a cd.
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
                                "cat /proc/self/environ",
                                "grep -r x /"})
        EXPECT_TRUE(reads(project, command)) << command;
    // Only a.js lies in src, so no star matches a key there. A line of this length is expected to
    // count as a risk all the same.
    std::string endless = "cat";
    while (endless.size() < 16000) endless += " *";
    EXPECT_TRUE(reads(project / "src", endless.c_str()));
    // The config.toml here is the project's own. In "cut -d/" and "grep /" the slash resolves to
    // the root folder, which doesn't matter as long as the command doesn't search folders.
    for (const char* command :
         {"ls -la ~ ../..", "cat config.toml src/*.js", "grep -rn 'a/b' .", "rg foo", "cat missing",
          "cut -d/ -f2 src/a.js", "grep / src/a.js", "cat ~/notes.txt /proc/cpuinfo",
          "tail -n 80 ../../ravo.log.2026", "cat ../../store/skills/pdf/SKILL.md",
          "find ~ -name '*.toml'", "cd src && cat a.js", "git log --oneline"})
        EXPECT_FALSE(reads(project, command)) << command;

    // What was written is looked at afterwards.
    const auto check = [&](const char* command) {
        // It is the command built for looking at the result that gets judged, not the write
        // itself.
        return build_verify_command(command, home.path().string()).value();
    };
    EXPECT_TRUE(reads(project, check("echo alias >> ~/.bashrc").c_str()));
    EXPECT_FALSE(reads(project, check("echo x > src/a.js; cp a ../../config.toml").c_str()));

    // "rg port" names no folder, so it would search the configuration folder itself, and the star
    // in "cat *" matches keys.json.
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

}  // namespace
