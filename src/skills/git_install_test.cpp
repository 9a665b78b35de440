#include "skills/git_install.hpp"

#include "skills/records.hpp"
#include "skills/testing.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::StartsWith,
    testing::UnorderedElementsAre;

class GitInstallTest : public StoreTest {
protected:
    core::Result<GitSkillInstallResult> install(const char* url,
                                                const std::optional<std::string>& branch = {}) {
        return install_from_git_url(store, url, branch);
    }
    std::string refusal(const char* url, const std::optional<std::string>& branch = {}) {
        return install(url, branch).error().message;
    }
    std::vector<std::string> left_in(const fs::path& folder) {
        std::vector<std::string> names;
        std::error_code error;
        for (const auto& entry : fs::directory_iterator(folder, error))
            if (entry.is_directory()) names.push_back(entry.path().filename());
        return names;
    }
};

TEST_F(GitInstallTest, EverySkillOfARepositoryIsInstalled) {
    publish("Acme/my.skills",
            {{"skills/pdf/SKILL.md", skill("PDF")},
             {"skills/docx/SKILL.md", "words"},
             {".hidden/x/SKILL.md", ""},
             {"1/2/3/4/5/SKILL.md", ""},
             {"1/2/3/4/5b/6/SKILL.md", ""}},
            "master");
    fs::create_symlink("..", github / "Acme/my.skills/skills/around");
    commit(github / "Acme/my.skills");
    const auto result = install("https://github.com/Acme/my.skills", " ").value();
    EXPECT_EQ(result.source, "Acme/my.skills");
    EXPECT_EQ(result.branch, "master");
    EXPECT_THAT(result.skill_ids, UnorderedElementsAre("git__Acme-my-skills__skills--pdf",
                                                       "git__Acme-my-skills__skills--docx",
                                                       "git__Acme-my-skills__1--2--3--4--5"));
    EXPECT_THAT(result.installed, UnorderedElementsAre("PDF", "docx", "5"));
    EXPECT_THAT(result.note, HasSubstr(" 安装 3 个技能到"));
    EXPECT_THAT(left_in(store.paths.cache_dir), IsEmpty());
    const auto records = load_staged_meta(store.paths).skills;
    EXPECT_EQ(records.at("git__Acme-my-skills__skills--pdf").relative_path, "skills/pdf");
}

TEST_F(GitInstallTest, ARepositoryCanBeOneSkill) {
    publish("o/tool", {{"SKILL.md", "words"}, {"inner/SKILL.md", ""}});
    const auto result = install("o/tool").value();
    EXPECT_THAT(result.skill_ids, ElementsAre("git__o-tool__root"));
    EXPECT_THAT(result.installed, ElementsAre("tool"));
    // The folder ".git" must not be copied: it contains the address, which may contain a password.
    EXPECT_THAT(left_in(store.paths.skills_dir / "git__o-tool__root"), ElementsAre("inner"));
}

TEST_F(GitInstallTest, AllOrNothing) {
    publish("o/r", {{"a/SKILL.md", "old"}, {"b/SKILL.md", "old"}});
    install("o/r").value();
    const std::string records = core::read_text(store.paths.staged_file);
    publish("o/r", {{"a/SKILL.md", "new"}, {"b/SKILL.md", "new"}, {"c/SKILL.md", "new"}});
    fs::remove(store.paths.staged_file);
    fs::create_directories(store.paths.staged_file / "x");  // makes writing the file fail
    EXPECT_EQ(refusal("o/r"), "安装失败，已回滚到安装前状态");
    EXPECT_THAT(left_in(store.paths.skills_dir),
                UnorderedElementsAre("git__o-r__a", "git__o-r__b"));
    EXPECT_EQ(core::read_text(store.paths.skills_dir / "git__o-r__a/SKILL.md"), "old");

    fs::remove_all(store.paths.staged_file);
    core::write_text(store.paths.staged_file, records);
    EXPECT_EQ(install("o/r")->skill_ids.size(), 3u);
    EXPECT_THAT(left_in(store.paths.replaced_dir), IsEmpty()) << "nothing was changed";
    EXPECT_EQ(core::read_text(store.paths.skills_dir / "git__o-r__a/SKILL.md"), "new");
}

TEST_F(GitInstallTest, RefusesWhatItCannotInstall) {
    publish("o/none", {{"README", ""}});
    std::vector<std::pair<std::string, std::string>> many;
    for (int i = 0; i < 61; ++i) many.emplace_back(std::to_string(i) + "/SKILL.md", "");
    publish("o/many", many);
    EXPECT_EQ(refusal("o/none"), "仓库里没有找到 SKILL.md：o/none。技能包必须包含 SKILL.md");
    EXPECT_THAT(refusal("o/many"), StartsWith("仓库含 61 个技能，超过单次上限 60，"));
    EXPECT_THAT(refusal("o/none", "next"), StartsWith("克隆失败（已尝试 next）："));
    EXPECT_THAT(refusal("o/missing"), StartsWith("克隆失败（已尝试 main / master）："));
    EXPECT_EQ(refusal("o/none", "--upload-pack=touch x"), "分支名无效：--upload-pack=touch x");
    EXPECT_EQ(refusal("https://git.example/o/r"),
              "仅支持 GitHub / Gitee / GitLab / Bitbucket / GitCode 地址，当前为 git.example");
    EXPECT_EQ(refusal("o/技能"), "仓库地址含非法字符：o/技能");
    EXPECT_THAT(left_in(store.paths.skills_dir), IsEmpty());
    EXPECT_THAT(left_in(store.paths.cache_dir), IsEmpty());
}

}  // namespace
}  // namespace ravo::skills
