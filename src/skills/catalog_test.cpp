#include "skills/catalog.hpp"

#include "skills/install.hpp"
#include "skills/testing.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre, testing::IsEmpty, testing::UnorderedElementsAre;

class CatalogTest : public StoreTest {
protected:
    std::vector<std::string> listed() {
        std::vector<std::string> paths;
        for (const auto& item : build_catalog(store).value()) paths.push_back(item.relative_path);
        return paths;
    }
    fs::path clone = store.paths.cache_dir / "anthropics-skills";
};

TEST_F(CatalogTest, SkillsAreFoldersBelowTheRoot) {
    EXPECT_THAT(listed(), IsEmpty());
    for (const auto* file : {"SKILL.md", ".git/x/SKILL.md", "skills/pdf/SKILL.md",
                             "skills/pdf/inner/SKILL.md", "skills/none/README.md"})
        core::write_text(clone / file, "");
    core::write_text(clone / "a/SKILL.md", skill("zebra"));
    core::write_text(clone / "b b/SKILL.md", skill("Zebra"));
    add_repo(store, "o/r", "main", 1000).value();
    core::write_text(store.paths.cache_dir / "o-r/last/SKILL.md", skill("zzz"));
    EXPECT_THAT(listed(), ElementsAre("last", "b b", "skills/pdf", "a"));
    EXPECT_EQ(build_catalog(store).value()[1].id, "anthropics-skills__b-b");

    update_repo(store, "o-r", {}, {}, false).value();
    EXPECT_THAT(listed(), ElementsAre("b b", "skills/pdf", "a"));
}

TEST_F(CatalogTest, WhatARepositoryNoLongerHasStaysInTheLibrary) {
    core::write_text(clone / "a/SKILL.md", skill("a"));
    core::write_text(clone / "b/SKILL.md", skill("b"));
    install_skill(store, "anthropics-skills__a").value();
    mount_skill(store, "anthropics-skills__a", MountTarget::Claude).value();
    fs::remove_all(clone / "a");
    const auto skills = list_all_skills(store).value();
    ASSERT_EQ(skills.size(), 2u);
    EXPECT_EQ(skills[0].name, "b");
    EXPECT_EQ(skills[1].name, "a");
    EXPECT_TRUE(skills[1].staged && skills[1].mounted_claude);
}

TEST_F(CatalogTest, NothingOutsideOfACloneIsRead) {
    core::write_text(home / ".ssh/key", "secret");
    core::write_text(home / "own/skill/SKILL.md", skill("own"));
    core::write_text(store.paths.cache_dir / "x/SKILL.md", skill("other"));
    core::write_text(clone / ".git/config", "token");
    core::write_text(clone / "real/SKILL.md", skill("real"));
    core::write_text(clone / "..\\x/SKILL.md", skill("../x"));  // like a path upwards
    fs::create_directories(clone / "fake");
    fs::create_symlink(home / ".ssh/key", clone / "fake/SKILL.md");
    fs::create_symlink(home / "own", clone / "own");
    fs::create_symlink("real", clone / "alias");
    fs::create_symlink("..", clone / "real/up");
    fs::create_symlink(".", clone / "circle");
    fs::create_symlink(home / ".ssh/key", clone / "real/key");
    fs::create_symlink("../.git/config", clone / "real/config");
    fs::create_symlink("SKILL.md", clone / "real/copy.md");
    EXPECT_THAT(listed(), UnorderedElementsAre("real", "alias", "../x"));

    EXPECT_EQ(install_skill(store, "anthropics-skills__..--x").error().message,
              "技能源目录不存在，请先刷新仓库");
    EXPECT_FALSE(install_skill(store, "../x"));
    fs::remove(clone / "real/up");
    ASSERT_TRUE(install_skill(store, "anthropics-skills__alias"));
    std::vector<std::string> files;
    for (const auto& file :
         fs::directory_iterator(store.paths.staged_skill_dir("anthropics-skills__alias")))
        files.push_back(file.path().filename());
    EXPECT_THAT(files, UnorderedElementsAre("SKILL.md", "copy.md"));
}

TEST_F(CatalogTest, LinksThatDoubleAtEveryStepComeToAnEnd) {
    for (int i = 0; i < 30; ++i) {
        const std::string next = "../" + std::to_string(i + 1);
        fs::create_directories(clone / std::to_string(i));
        fs::create_symlink(next, clone / std::to_string(i) / "a");
        fs::create_symlink(next, clone / std::to_string(i) / "b");
    }
    core::write_text(clone / "30/deep/SKILL.md", "");
    EXPECT_LE(listed().size(), 10'000u);
}

}  // namespace
}  // namespace ravo::skills
