/*
 * Runs refreshes against repositories published in a local folder and checks the files of the
 * clone and the stored list. The tests change what is published, the list, the environment or the
 * git command itself, which a shell script can wrap in order to interfere at a chosen moment. The
 * fixture publishes one repository and puts another on the list, so a test that needs the second
 * one to be reachable must publish it first. Further tests cover the check of an address, the
 * fetching of preferred repositories, the mirror prefix and the settings file.
 */
#include "skills/repo_sync.hpp"

#include <thread>

#include "core/by_id.hpp"
#include "skills/clones.hpp"
#include "skills/settings.hpp"
#include "skills/testing.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr, testing::StartsWith;

class RepoSyncTest : public StoreTest {
protected:
    // "o/r" is listed but not published, so it can't be reached until a test publishes it. Tests
    // of failures rely on this.
    RepoSyncTest() {
        publish("anthropics/skills", {{"pdf/SKILL.md", "first"}});
        add_repo(store, "o/r", "main", 0).value();
    }

    std::string text_of(const char* file) { return core::read_text(store.paths.cache_dir / file); }
    // Reads the list from the file again, so a test sees what was stored and not what a call
    // returned.
    SkillRepo listed(const std::string& id) {
        const auto repos = load_repos(store).value();
        return *core::find_by_id(repos, id);
    }
};

TEST_F(RepoSyncTest, AnOldCloneServesUntilThereIsANewOne) {
    publish("o/r", {{"a/SKILL.md", "first"}});
    const auto all = refresh_all_repos(store).value();
    // The time is stored as text in whole seconds: 1999 milliseconds would give "1".
    EXPECT_EQ(core::find_by_id(all, std::string("o-r"))->last_refresh_at,
              std::to_string(core::unix_milliseconds(clock.utc()) / 1000));
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "first");

    publish("o/r", {{"a/SKILL.md", "second"}});
    clock.advance(std::chrono::hours(1));
    EXPECT_TRUE(refresh_repo_by_id(store, "o-r"));
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "second");

    const auto when = listed("o-r").last_refresh_at;
    // With the repository gone, the fetch fails and then the new clone fails too. The message
    // therefore comes from the clone step, while the old files and the time of the last success
    // must stay.
    fs::rename(github / "o/r", github / "o/gone");
    const auto failed = refresh_repo_by_id(store, "o-r");
    EXPECT_THAT(failed.error().message, StartsWith("git 同步失败：o/r (main) — "));
    EXPECT_EQ(listed("o-r").last_error, failed.error().message);
    EXPECT_EQ(listed("o-r").last_refresh_at, when);
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "second");

    fs::rename(github / "o/gone", github / "o/r");
    publish("new/r", {{"a/SKILL.md", "moved"}});
    // Changes just the address. The id stays "o-r", so the same clone must take its files from
    // another repository, whose history has nothing in common with the old one.
    const auto moves_to = [&](const std::string& address) {
        edit_repos(store, [&](SkillRepos& repos) -> core::Result<void> {
            core::find_by_id(repos, "o-r")->clone_url = "https://github.com/" + address;
            return {};
        }).value();
        refresh_repo_by_id(store, "o-r").value();
    };
    moves_to("new/r");
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "moved");
    moves_to("o/r");

    // Git refuses to reset while this file exists. The fetch still works, update_clone returns
    // false, and a new clone without the lock file replaces the old one.
    core::write_text(store.paths.cache_dir / "o-r/.git/index.lock",
                     "");  // left by a killed git
    publish("o/r", {{"a/SKILL.md", "third"}});
    EXPECT_FALSE(refresh_repo_by_id(store, "o-r")->last_error);
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "third");
}

TEST_F(RepoSyncTest, ADamagedCloneLeadsToNoOtherRepository) {
    publish("o/r", {{"a/SKILL.md", "skill"}});
    publish("me/home", {{"notes", "published"}});
    // A repository of the user, which GIT_DIR and GIT_WORK_TREE point to below. The refresh must
    // work on the clone and leave "notes" as it is.
    git(home.path(), {"init", "-q", "-b", "main"});
    git(home.path(), {"remote", "add", "origin", "https://github.com/me/home"});
    core::write_text(home / "notes", "mine");
    store.user.environment.set("GIT_DIR", home / ".git");
    store.user.environment.set("GIT_WORK_TREE", home.path());

    // An empty ".git" folder looks like a clone from outside, but git can't use it. The refresh
    // must replace it and not move on to the repository named in the environment.
    fs::create_directories(store.paths.cache_dir / "o-r/.git");  // an incomplete clone
    EXPECT_TRUE(refresh_repo_by_id(store, "o-r"));
    EXPECT_EQ(text_of("o-r/a/SKILL.md"), "skill");
    EXPECT_EQ(core::read_text(home / "notes"), "mine");
}

TEST_F(RepoSyncTest, WhatChangesMeanwhileStaysChanged) {
    publish("o/r", {{"a/SKILL.md", "skill"}});
    load_repos(store).value();
    // The user removes the repository and adds another one while git runs.
    add_repo(store, "o/other", "main", 0).value();
    remove_repo(store, "o-r").value();
    // Sets aside a list that has "o/other" but not "o/r". The next add_repo finds no file and
    // starts a new list with "o/r" in it.
    fs::rename(store.paths.repos_file, home / "later.toml");
    add_repo(store, "o/r", "main", 0).value();
    // When git is called to clone, the script first copies the list that was set aside over the
    // current one. This acts as an edit by the user at the moment when the refresh is busy.
    wrap_git("[ \"$3\" = clone ] && cp " + (home / "later.toml").string() + " " +
             store.paths.repos_file.string());

    // put_in_place reads the list again, no longer finds the id and drops the finished clone.
    // Storing the result then finds no entry to change, so the file must equal the copied list.
    EXPECT_EQ(refresh_repo_by_id(store, "o-r").error().message, "未找到仓库：o-r");
    EXPECT_EQ(core::read_text(store.paths.repos_file), core::read_text(home / "later.toml"));
    EXPECT_FALSE(fs::exists(store.paths.cache_dir / "o-r"));
}

TEST_F(RepoSyncTest, TheSecondProgramWaitsForTheFirst) {
    publish("o/r", {{"a/SKILL.md", "skill"}});
    load_repos(store).value();
    // This git fails if another one is already working.
    const std::string at_work = (home / "at-work").string();
    // mkdir fails when the folder exists, so two clones at the same time would make one of them
    // fail. The sleep makes an overlap likely if the lock doesn't work. Commands other than clone
    // go straight to the real git.
    wrap_git(
        "[ \"$3\" = clone ] || exec /usr/bin/git \"$@\"\n"
        "mkdir " +
        at_work + " || exit 1\nsleep 0.2\nrmdir " + at_work);
    std::thread other([&] { EXPECT_TRUE(refresh_repo_by_id(store, "o-r")); });
    EXPECT_TRUE(refresh_repo_by_id(store, "o-r"));
    other.join();

    // The first lock is free and is granted despite the stop. The second would have to wait for
    // it, so the stop must end the wait with an error.
    store.stop = [] { return true; };
    const auto git = lock_clone_for_git(store, "o-r").value();
    EXPECT_FALSE(lock_clone_for_git(store, "o-r")) << "not without a lock";
}

TEST_F(RepoSyncTest, NothingInTheListReachesGitOrTheDiskUnchecked) {
    // In each case one value is bad: a branch that git could read as an option, an id that leads
    // out of the cache folder, and an empty id.
    for (const auto* damage : {"branch = \"--upload-pack=touch x\"\nid = \"a\"",
                               "branch = \"main\"\nid = \"..\"", "branch = \"main\"\nid = \"\""}) {
        core::write_text(store.paths.repos_file,
                         std::string("[[repos]]\nenabled = true\n") + damage + "\n");
        core::write_text(store.paths.root / "kept", "");
        const auto repos = refresh_all_repos(store).value();
        // The damaged entry has no weight and so gets 0. It is sorted behind the Anthropic one,
        // which has at least 150, and is the last.
        EXPECT_THAT(repos.back().last_error.value(),
                    testing::AnyOf(StartsWith("分支名无效："), StartsWith("非法仓库 ID：")));
        EXPECT_TRUE(fs::exists(store.paths.root / "kept"));
    }
}

TEST_F(RepoSyncTest, ARepositoryIsTriedBeforeItIsAdded) {
    EXPECT_EQ(test_repo_access(store, "anthropics/skills", "main").value(),
              "解析成功：github.com · anthropics/skills · 分支 main 可访问");
    EXPECT_EQ(test_repo_access(store, "anthropics/skills", "next").error().message,
              "仓库可访问，但未找到分支 next（请确认分支名）");
    // "o/r" is on the list but not published, which shows that the check asks the remote and
    // doesn't look at the list.
    EXPECT_THAT(test_repo_access(store, "o/r", "main").error().message,
                StartsWith("无法访问 o/r (main) — "));
    // The same call now gives another message, because the search for git comes before the address
    // is tried.
    store.user.environment.set("PATH", home / "nowhere");
    EXPECT_THAT(test_repo_access(store, "o/r", "main").error().message, HasSubstr("未检测到 git"));
}

TEST_F(RepoSyncTest, TheFirstSkillsComeByThemselves) {
    auto result = ensure_preferred_repo_cached(store).value();
    EXPECT_TRUE(result.warmed);
    EXPECT_EQ(result.message, "已拉取 anthropics/skills");
    // The clone from the first call is there, so nothing is fetched and no note is made.
    result = ensure_preferred_repo_cached(store).value();
    EXPECT_TRUE(result.skipped);
    EXPECT_EQ(result.message, "推荐技能库已就绪");
    // The variable makes a second repository preferred. Names under ".invalid" are reserved and
    // don't resolve, so the fetch fails. The message has no hint about a GitHub proxy because the
    // host is another one, and the Anthropic clone adds no note.
    store.user.environment.set("RAVO_SKILLS_REPO", "nowhere.invalid/team/skills");
    EXPECT_EQ(ensure_preferred_repo_cached(store)->message, "team/skills 拉取失败");
}

TEST_F(RepoSyncTest, AMirrorStandsInFrontOfGitHubAlone) {
    // A prefix that is blank or has nothing but slashes counts as none. Otherwise one slash stands
    // between prefix and address, and an address that already starts with the prefix doesn't get
    // it twice.
    const struct {
        const char *prefix, *address, *expected;
    } cases[] = {
        {" ", " https://github.com/o/r ", "https://github.com/o/r"},
        {"//", "https://github.com/o/r", "https://github.com/o/r"},
        {"https://m.example//", "/https://github.com/o/r",
         "https://m.example/https://github.com/o/r"},
        {"https://m.example", "https://m.example/https://x", "https://m.example/https://x"},
    };
    for (const auto& c : cases) EXPECT_EQ(apply_github_proxy(c.prefix, c.address), c.expected);
    SkillRepo elsewhere;
    elsewhere.clone_url = "https://git.example/o/r";
    EXPECT_EQ(resolve_clone_url(elsewhere, "https://m.example"), elsewhere.clone_url);

    // The prefix becomes a part of a command, so it must not look like an option.
    wrap_git("echo \"$@\" >> " + (home / "calls").string());
    EXPECT_EQ(test_github_proxy(store, "--upload-pack=touch x").error().message,
              "无法访问测试仓库--upload-pack=touch x/https://github.com/octocat/Hello-World");
    // The script writes down each call. The version query is the sole entry, so the bad prefix was
    // refused before git got it.
    EXPECT_EQ(core::read_text(home / "calls"), "--version\n");
    publish("octocat/Hello-World", {{"README", ""}});
    EXPECT_EQ(test_github_proxy(store, "").value(),
              "连接成功（https://github.com/octocat/Hello-World）");
}

TEST_F(RepoSyncTest, SettingsThatCannotBeUnderstoodAreSetAside) {
    // The first load also creates the file with the default values.
    EXPECT_EQ(load_settings(store)->editor_command, "");
    EXPECT_EQ(core::read_text(store.paths.settings_file),
              "editor_command = \"\"\ngithub_proxy_prefix = \"\"\n");
    // This file lacks editor_command, so it counts as invalid as a whole: even the prefix that it
    // does contain is not used.
    core::write_text(store.paths.settings_file, "github_proxy_prefix = \"https://m.example\"\n");
    EXPECT_EQ(load_settings(store)->github_proxy_prefix, "");
    EXPECT_TRUE(save_settings(store, {"code -n", ""}));
    EXPECT_EQ(load_settings(store)->editor_command, "code -n");
    // Exactly one file was set aside, so neither the first load nor the save and the load after it
    // produced another.
    EXPECT_EQ(std::ranges::count_if(fs::directory_iterator(store.paths.root),
                                    [](const auto& entry) {
                                        return core::contains(entry.path().string(), ".invalid-");
                                    }),
              1);
}

}  // namespace
}  // namespace ravo::skills
