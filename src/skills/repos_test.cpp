#include "skills/repos.hpp"

#include "core/by_id.hpp"
#include "skills/testing.hpp"

namespace ravo::skills {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

std::vector<std::string> ids(const SkillRepos& repos) {
    std::vector<std::string> ids;
    for (const auto& repo : repos) ids.push_back(repo.id);
    return ids;
}

TEST(RepoAddress, IsReadAsUsersWriteIt) {
    const struct {
        const char* text;
        const char* expected;  // the address for git, or the error message
    } cases[] = {
        {" anthropics/skills.git ", "https://github.com/anthropics/skills"},
        {"http://git.example/o/r/", "https://git.example/o/r"},
        {"git@git.example:o/r.git", "https://git.example/o/r"},
        {"github.com/owner", "https://github.com/github.com/owner"},
        {"  ", "git 地址不能为空"},
        {"https:///", "无法解析地址"},
        {"skills", "无法解析，请填写完整地址，例如 https://github.com/anthropics/skills"},
        {"git.example//r", "无法解析，请填写完整地址，例如 https://github.com/anthropics/skills"},
        {"https://github.com/o/r/tree", "地址路径过深，请使用 https://host/owner/repo"},
        {"git.example/o/.git", "owner / repo / host 不能为空"},
        {"o w/r", "地址含非法空格"},
        {"git@git.example", "SSH 地址格式应为 git@host:owner/repo"},
        {"git@git.example:/", "无法解析 owner"},
        {"git@git.example:o", "无法解析 repo"},
        {"git@git.example:o/r/x", "地址路径过深，请使用 host/owner/repo"},
        // A text that may be a password is neither stored nor shown.
        {"https://me:secret@git.example/o/r",
         "无法解析，请填写完整地址，例如 https://github.com/anthropics/skills"},
        {"me:secret@git.example/r",
         "无法解析，请填写完整地址，例如 https://github.com/anthropics/skills"},
    };
    for (const auto& c : cases) {
        const auto parsed = parse_git_url(c.text);
        EXPECT_EQ(parsed ? parsed->clone_url : parsed.error().message, c.expected) << c.text;
    }
    EXPECT_TRUE(parse_git_url("https://WWW.GitHub.com/o/r")->is_github);
}

class ReposTest : public StoreTest {};

TEST_F(ReposTest, PreferredRepositoriesAreAlwaysThere) {
    EXPECT_THAT(ids(*load_repos(store)),
                ElementsAre("anthropics-skills", "composiohq-awesome-claude-skills"));

    core::write_text(store.paths.repos_file, R"(
[[repos]]
id = "anthropics-skills"
owner = "anthropics"
repo = "skills"
branch = "next"
weight = 20
enabled = false
[[repos]]
id = "composiohq-awesome-claude-skills"
branch = "master"
enabled = true
[[repos]]
id = "own"
branch = "main"
enabled = true
weight = 170
)");
    store.user.environment.set("RAVO_SKILLS_REPO", "https://git.example/team/skills.git");
    const SkillRepos repos = load_repos(store).value();
    EXPECT_THAT(ids(repos), ElementsAre("team-skills", "own", "anthropics-skills",
                                        "composiohq-awesome-claude-skills"));
    EXPECT_EQ(repos[0].clone_url, "https://git.example/team/skills");
    EXPECT_TRUE(repos[2].enabled);
    EXPECT_EQ(repos[2].weight, 150);
    EXPECT_EQ(repos[2].branch, "next");
    EXPECT_FALSE(repos[3].enabled);
    EXPECT_THAT(core::read_text(store.paths.repos_file), HasSubstr("git.example/team/skills"));
}

TEST_F(ReposTest, AListThatCannotBeUnderstoodStaysAsItIs) {
    for (const std::string text : {"", "[[repos]]\nid = \"a\"\nbranch = \"main\"\n", "repos = 7"}) {
        core::write_text(store.paths.repos_file, text);
        EXPECT_EQ(load_repos(store).error().message, "仓库配置格式错误");
        EXPECT_EQ(add_repo(store, "o/r", "main", 0).error().message, "仓库配置格式错误");
        EXPECT_EQ(core::read_text(store.paths.repos_file), text);
    }
}

TEST_F(ReposTest, RepositoriesAreAddedChangedAndRemoved) {
    EXPECT_EQ(add_repo(store, "Anthropics/Skills", "main", 0).error().message,
              "仓库已存在：Anthropics/Skills");
    EXPECT_EQ(ids(*add_repo(store, "o/r", " main ", 60))[1], "o-r");
    EXPECT_EQ(ids(*update_repo(store, "o-r", "", 1000, false))[0], "o-r");
    const SkillRepos repos = load_repos(store).value();
    EXPECT_EQ(repos[0].branch, "main");
    EXPECT_FALSE(repos[0].enabled);
    EXPECT_EQ(update_repo(store, "x", {}, {}, {}).error().message, "未找到仓库：x");

    core::write_text(store.paths.cache_dir / "o-r/file", "");
    core::write_text(store.paths.cache_dir / "other/file", "");
    EXPECT_EQ(remove_repo(store, "o-r")->size(), 2u);
    EXPECT_FALSE(std::filesystem::exists(store.paths.cache_dir / "o-r"));
    for (const auto* id : {"", "..", "/tmp", "a/b"}) EXPECT_FALSE(remove_repo(store, id)) << id;
    EXPECT_TRUE(std::filesystem::exists(store.paths.cache_dir / "other/file"));
}

TEST_F(ReposTest, WhatGitOrAPathCouldMisunderstandIsRefused) {
    for (const auto* branch : {"--upload-pack=touch x", "-b", "a b", "a\nb"}) {
        const std::string refusal = std::string("分支名无效：") + branch;
        EXPECT_EQ(add_repo(store, "o/r", branch, 0).error().message, refusal);
        EXPECT_EQ(update_repo(store, "anthropics-skills", branch, {}, {}).error().message, refusal);
    }
    EXPECT_EQ(add_repo(store, "o/r", " ", 0).error().message, "branch 不能为空");
    // A repository with this id could never be removed again.
    EXPECT_THAT(add_repo(store, "git.example:o/r", "main", 0).error().message,
                HasSubstr("非法仓库 ID"));
    EXPECT_EQ(load_repos(store)->size(), 2u);
}

}  // namespace
}  // namespace ravo::skills
