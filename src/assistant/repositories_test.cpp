#include "assistant/repositories.hpp"

#include <gtest/gtest.h>

#include "assistant/confirmation.hpp"
#include "core/testing.hpp"
#include "platform/spawn.hpp"

using namespace ravo;
using namespace ravo::assistant;
namespace fs = std::filesystem;

namespace {

// A repository like one from an unpacked archive, and a program that creates the file `ran`.
struct Repositories : testing::Test {
    Repositories() {
        script(home / "program", "#!/bin/sh\ntouch " + ran.string() + "\ncat 2> /dev/null\n");
        make(repository);
    }
    static void script(const fs::path& file, const std::string& text) {
        core::write_text(file, text);
        fs::permissions(file, fs::perms::owner_all);
    }
    void git(const fs::path& folder, std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(),
                         {"-c", "user.name=t", "-c", "user.email=t@example.com"});
        const auto done =
            platform::run_hidden({"/usr/bin/git", std::move(arguments), shell.environment, folder});
        EXPECT_TRUE(done->succeeded()) << done->error_output;
    }
    void make(const fs::path& folder) const {
        core::write_text(folder / "a.txt", "old");
        git(folder, {"init", "-q"});
        git(folder, {"add", "-A"});
        git(folder, {"commit", "-qm", "x"});
        core::write_text(folder / "a.txt", "new");
    }
    void add_setting(const fs::path& folder, const std::string& key, const std::string& value) {
        git(folder, {"config", key, value});
    }
    // Returns whether the command waits for a go-ahead. If it doesn't wait, the command is run, and
    // must not start the program.
    bool waits(const std::string& command) {
        EXPECT_EQ(effect_of(command), Effect::Looks) << command;
        if (may_run_programs_of_repository(command, shell)) return true;
        fs::remove(ran);
        last = run_shell(shell, command, "").output;
        EXPECT_FALSE(fs::exists(ran)) << command;
        return false;
    }

    const core::TempDir home{core::memory_folder()};
    const fs::path repository = home / "project/repository", ran = home / "ran";
    const std::string program = (home / "program").string();
    const Shell shell{
        home / "project",
        {{"HOME", home.path()}, {"PATH", "/usr/bin:/bin"}, {"GIT_CONFIG_NOSYSTEM", "1"}}};
    std::string last;
};

TEST_F(Repositories, OrdinaryOnesAreLookedAtUnasked) {
    add_setting(repository, "remote.origin.url", "https://example.com/r");
    add_setting(repository, "branch.main.merge", "refs/heads/main");
    add_setting(repository, "core.hooksPath", ".husky/_");
    script(repository / ".husky/_/pre-commit", "#!/bin/sh\n");
    fs::create_directories(repository / "src");
    for (const char* command : {"git status", "cd repository && git status && git diff",
                                "cd repository/src; git log --oneline", "cd repository; ls"})
        EXPECT_FALSE(waits(command)) << command;
    EXPECT_FALSE(waits("cd repository && git diff"));
    EXPECT_NE(last.find("+new"), last.npos) << last;
    add_setting(repository, "core.fsmonitor", program);
    EXPECT_FALSE(waits("cd repository; ls")) << "no git";
}

TEST_F(Repositories, ThoseThatNameAProgramWait) {
    const struct {
        const char *key, *attributes;
    } cases[] = {{"core.fsmonitor", ""},
                 {"filter.x.clean", "* filter=x\n"},
                 {"diff.x.textconv", "* diff=x\n"},
                 {"diff.external", ""}};
    for (const auto& [key, attributes] : cases) {
        const fs::path folder = home / "project" / key;
        make(folder);
        core::write_text(folder / ".gitattributes", attributes);
        EXPECT_FALSE(waits("cd " + folder.string() + " && git diff"));
        add_setting(folder, key, program);
        EXPECT_TRUE(waits("cd " + folder.string() + " && git diff")) << key;
        fs::remove(ran);
        (void)run_shell(shell, "cd " + folder.string() + " && git diff", "");
        EXPECT_TRUE(fs::exists(ran)) << "the case is no danger: " << key;
    }
    EXPECT_TRUE(waits("cd core.fsmonitor; cd ../repository; git status")) << "it may have stayed";
    EXPECT_TRUE(waits("cd $X; git status"));

    // A repository can also name a program in an included file or among its hooks.
    core::write_text(repository / "more", "[core]\n\tfsmonitor = " + program + "\n");
    add_setting(repository, "include.path", "../more");
    EXPECT_TRUE(waits("cd repository && git status"));
    core::write_text(repository / "more", "");
    EXPECT_FALSE(waits("cd repository && git status"));
    script(repository / ".git/hooks/post-index-change", core::read_text(program));
    EXPECT_TRUE(waits("cd repository && git status"));
}

TEST_F(Repositories, AFolderOfACloneCanBeOne) {
    const fs::path bare = repository / "example";
    git(home.path(), {"init", "-q", "--bare", bare});
    add_setting(bare, "core.fsmonitor", program);
    add_setting(bare, "core.worktree", "..");
    add_setting(bare, "core.bare", "false");
    (void)waits("cd repository/example && git status");
    EXPECT_FALSE(fs::exists(ran));
    (void)run_shell(shell, "cd repository/example && git status", "confirmed");
    EXPECT_FALSE(fs::exists(ran));

    const fs::path part = repository / "part";
    make(part);
    git(repository, {"add", "part"});
    EXPECT_FALSE(waits("cd repository && git status"));
    add_setting(part, "core.fsmonitor", program);
    EXPECT_TRUE(waits("cd repository && git status"));
}

// With this setting, git would print files from outside the repository.
TEST_F(Repositories, FilesElsewhereAreNotShown) {
    core::write_text(home / "a.txt", "secret");
    add_setting(repository, "core.worktree", home.path());
    EXPECT_TRUE(waits("cd repository && git diff"));
}

TEST_F(Repositories, AttributesStartWhatTheUserHasSetUp) {
    core::write_text(home / ".gitconfig", "[filter \"lfs\"]\n\tclean = " + program + "\n");
    EXPECT_FALSE(waits("cd repository && git status"));
    core::write_text(repository / "data/.gitattributes", "*.bin filter=lfs\n");
    EXPECT_TRUE(waits("cd repository && git status"));
}

}  // namespace
