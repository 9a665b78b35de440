#include "takeover/ravo_skill.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using Paths = std::vector<fs::path>;

TEST(RavoSkill, GoesWhereTheAgentLooksForSkills) {
    const core::TempDir home;
    const User user{home.path(), {}};
    TakeoverProfile profile;
    profile.id = "codex";
    EXPECT_EQ(inject_targets_for_profile(profile, user), Paths{home / ".agents/skills"});
    profile.skill_dirs = {"~/mine", "~/file", "~/.codex/skills/"};
    fs::create_directories(home / ".codex/skills");
    fs::create_directories(home / "mine");
    core::write_text(home / "file", "");
    EXPECT_EQ(inject_targets_for_profile(profile, user),
              (Paths{home / "mine", home / ".codex/skills"}));
    EXPECT_TRUE(inject_targets_for_profile(profile, User()).empty());
}

// Returns the paths of all files and folders in a folder, with the text of each file.
std::map<std::string, std::string> content_of(const fs::path& folder) {
    std::map<std::string, std::string> content;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        content[entry.path().lexically_relative(folder)] =
            entry.is_regular_file() ? core::read_text(entry.path()) : "";
    return content;
}

TEST(RavoSkill, ComesAndGoesWithoutHarmToOthers) {
    const core::TempDir dir;
    const Paths targets{dir / "fresh/skills", dir / "there", dir / "mine", dir / "notes"};
    core::write_text(dir / "there/other/SKILL.md", "of another skill");
    core::write_text(dir / "mine/ravo/SKILL.md", "my own words about ravo-cli");
    core::write_text(dir / "notes/ravo/notes", "x");
    const auto before = content_of(dir.path());
    EXPECT_TRUE(remove_ravo_skill(targets)->empty());
    EXPECT_EQ(content_of(dir.path()), before);

    const Paths written{dir / "fresh/skills/ravo", dir / "there/ravo"};
    EXPECT_EQ(*inject_ravo_skill(targets), written);
    EXPECT_EQ(core::read_text(dir / "there/ravo/SKILL.md").size(), 2703u);
    EXPECT_TRUE(inject_ravo_skill(targets)->empty());
    EXPECT_EQ(*remove_ravo_skill(targets), written);
    EXPECT_EQ(content_of(dir.path()), before);

    // A file that the user added to our skill stays. So does a skill that the user changed.
    ASSERT_TRUE(inject_ravo_skill(targets));
    core::write_text(dir / "fresh/skills/ravo/notes", "x");
    const std::string changed = core::read_text(dir / "there/ravo/SKILL.md") + "and this";
    core::write_text(dir / "there/ravo/SKILL.md", changed);
    EXPECT_EQ(*remove_ravo_skill(targets), Paths{dir / "fresh/skills/ravo"});
    EXPECT_FALSE(fs::exists(dir / "fresh/skills/ravo/SKILL.md"));
    EXPECT_EQ(core::read_text(dir / "fresh/skills/ravo/notes"), "x");
    EXPECT_EQ(core::read_text(dir / "there/ravo/SKILL.md"), changed);

    core::write_text(dir / "c", "");
    EXPECT_EQ(inject_ravo_skill({dir / "c"}).error().message,
              "创建 skill 目录失败：" + (dir / "c/ravo").string());
}

}  // namespace
}  // namespace ravo::takeover
