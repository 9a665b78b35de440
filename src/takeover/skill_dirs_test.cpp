#include "takeover/skill_dirs.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace fs = std::filesystem;
using namespace ravo::takeover;

namespace {

class SkillDirsTest : public testing::Test {
protected:
    void put(const fs::path& file) { ravo::core::write_text(home / file, ""); }

    // Returns the agent's skill folders, relative to the home directory.
    std::vector<std::string> folders(std::string id, std::string name = "") {
        TakeoverProfile profile;
        profile.id = std::move(id);
        profile.name = std::move(name);
        profile.skill_dirs = {"~/.agents//skills/", "~/not-there"};
        std::vector<std::string> folders;
        for (const auto& folder : collect_skill_dirs(profile, user))
            folders.push_back(folder.lexically_relative(home.path()));
        return folders;
    }

    ravo::core::TempDir home{ravo::core::memory_folder()};
    const User user{home.path(), {}};
};

}  // namespace

TEST_F(SkillDirsTest, EveryFolderThatTheAgentReadsOnce) {
    using testing::ElementsAre, testing::UnorderedElementsAre;
    EXPECT_THAT(folders("codex"), ElementsAre());
    put(".agents/skills/a/SKILL.md");
    put(".codex/skills/b/readme.md");
    put(".claude/skills/c/SKILL.md");
    put(".claude/plugins/marketplaces/m/plugins/p1/skills/one/SKILL.md");
    put(".claude/plugins/marketplaces/m/external_plugins/p2/skills/none.md");
    put(".dev-agents/repos/toolkit/skills/one/SKILL.md");
    put(".dev-agents/repos/toolkit/extra/two/SKILL.md");
    put(".dev-agents/repos/toolkit/docs/readme.md");

    EXPECT_THAT(folders("codex"), ElementsAre(".agents/skills", ".codex/skills"));
    EXPECT_THAT(folders("my-agent"), ElementsAre(".agents/skills"));
    EXPECT_THAT(folders("Claude-Code"),
                ElementsAre(".agents/skills", ".claude/skills",
                            ".claude/plugins/marketplaces/m/plugins/p1/skills"));
    EXPECT_THAT(
        folders("oc-nightly", "OpenCode Nightly"),
        UnorderedElementsAre(".agents/skills", ".claude/skills", ".dev-agents/repos/toolkit/skills",
                             ".dev-agents/repos/toolkit/extra"));
}

TEST_F(SkillDirsTest, SkillsAndPluginsAreFolders) {
    put("skills/a/SKILL.md");
    put("skills/b/readme.md");
    put("skills/c.md");
    EXPECT_EQ(count_skills_in_dir(home / "skills"), 1u);
    EXPECT_EQ(count_skills_in_dir(home / "missing"), 0u);

    put(".claude/plugins/mine/x");
    TakeoverProfile profile;
    profile.id = "CLAUDE";
    EXPECT_EQ(count_profile_plugins(profile, user), 1u);
    profile.id = "codex";
    EXPECT_EQ(count_profile_plugins(profile, user), 0u);
}
