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

TEST(RavoSkill, ComesAndGoesWithoutHarmToOthers) {
    const core::TempDir dir;
    const core::FakeClock clock;
    const Paths targets{dir / "a/skills", dir / "b"},
        folders{dir / "a/skills/ravo", dir / "b/ravo"};
    core::write_text(dir / "b/ravo/SKILL.md", "of somebody else");
    core::write_text(dir / "b/ravo/notes", "x");
    EXPECT_TRUE(remove_ravo_skill(targets)->empty());

    EXPECT_EQ(*inject_ravo_skill(targets, clock), folders);
    EXPECT_EQ(core::read_text(dir / "b/ravo/SKILL.md").size(), 2703u);
    EXPECT_TRUE(inject_ravo_skill(targets, clock)->empty());
    EXPECT_EQ(*remove_ravo_skill(targets), folders);
    EXPECT_TRUE(fs::is_empty(dir / "a/skills"));
    for (const auto& entry : fs::directory_iterator(dir / "b")) {
        EXPECT_EQ(core::read_text(entry.path() / "SKILL.md"), "of somebody else");
        EXPECT_EQ(core::read_text(entry.path() / "notes"), "x");
    }
    EXPECT_FALSE(fs::is_empty(dir / "b"));

    core::write_text(dir / "c", "");
    EXPECT_EQ(inject_ravo_skill({dir / "c"}, clock).error().message,
              "创建 skill 目录失败：" + (dir / "c/ravo").string());
}

}  // namespace
}  // namespace ravo::takeover
