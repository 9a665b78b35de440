#include "skills/records.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::skills {
namespace {

using testing::ElementsAre, testing::IsEmpty;

MountedSkillRecord mounted(std::map<std::string, std::string> agents) {
    MountedSkillRecord record;
    record.agents = std::move(agents);
    return record;
}

TEST(MountedSkills, AgentsHaveSeveralSpellings) {
    MountedSkillRecord record;
    record.set_agent_mount("Claude-Code", "pdf");
    EXPECT_EQ(record.claude_folder, "pdf");
    EXPECT_THAT(record.mounted_agent_ids(), ElementsAre("Claude-Code"));
    EXPECT_EQ(record.folder_for("claude"), "pdf");
    record.set_agent_mount("codex", "pdf");
    record.clear_agent_mount("CODEX");
    EXPECT_EQ(record.codex_folder, std::nullopt);
    record.clear_agent_mount("claude-code");
    EXPECT_TRUE(record.is_empty_mount());

    record = mounted({{"opencode", "a"}, {"Codex", "a"}});
    record.codex_folder = "a";
    EXPECT_THAT(record.mounted_agent_ids(), ElementsAre("Codex", "opencode"));
    record = mounted({{"claude", "a"}});
    EXPECT_EQ(record.claude_folder_name(), "a");
    record.clear_agent_mount("claude-code");
    EXPECT_TRUE(record.is_empty_mount());
}

TEST(MountedSkills, FilesKeepTheirForm) {
    const core::TempDir home{core::memory_folder()};
    const StorePaths paths(home.path());
    MountedMeta all;
    all.skills["a"] = {};
    all.skills["b"].custom_paths["/project"] = "b";
    ASSERT_TRUE(save_mounted_meta(paths, all));
    EXPECT_EQ(core::read_text(paths.mounted_file), R"({
  "skills": {
    "b": {
      "claude_folder": null,
      "codex_folder": null,
      "folder_name": null,
      "mounted_at": null,
      "agents": {},
      "custom_paths": {
        "/project": "b"
      }
    }
  }
})");
    EXPECT_THAT(load_mounted_meta(paths).skills.at("b").mounted_agent_ids(), IsEmpty());

    core::write_text(paths.mounted_file, R"({"skills":{"c":{}},"new":1})");
    EXPECT_TRUE(load_mounted_meta(paths).skills.at("c").is_empty_mount());
    core::write_text(paths.staged_file, R"({"skills":{"c":{"name":"c"}}})");
    EXPECT_THAT(load_staged_meta(paths).skills, IsEmpty());
}

}  // namespace
}  // namespace ravo::skills
