#include "skills/hub.hpp"

#include "skills/install.hpp"
#include "skills/plugins.hpp"
#include "skills/testing.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre, testing::IsEmpty, testing::StartsWith;

class HubTest : public StoreTest {
protected:
    std::vector<std::string> listed() {
        std::vector<std::string> ids;
        for (const auto& view : list_local_skills(store)) ids.push_back(view.id);
        return ids;
    }
    const std::string seconds = std::to_string(core::unix_milliseconds(clock.utc()) / 1000);
};

TEST_F(HubTest, NewSkillsAreWrittenFromATemplate) {
    const struct {
        const char* name;
        std::string slug;
    } cases[] = {{" My PDF_Tool ", "my-pdf-tool"},
                 {"a  --  b", "a-b"},
                 {"__x__", "x"},
                 {"周报", "skill-" + seconds}};
    for (const auto& c : cases) {
        const auto made = create_local_skill(store, c.name);
        EXPECT_EQ(made->id, "local__" + c.slug);
        EXPECT_EQ(create_local_skill(store, c.name).error().message, "本地技能已存在：" + c.slug);
    }
    EXPECT_EQ(create_local_skill(store, " ").error().message, "技能名称不能为空");

    const auto text = core::read_text(store.paths.skills_dir / "local__x/SKILL.md");
    EXPECT_THAT(text, StartsWith("---\nname: __x__\ndescription: 说明这个技能做什么"));
    EXPECT_THAT(text, testing::EndsWith("在这里给一个最小可用示例。\n"));
    create_local_skill(store, "C#: it's\nfun").value();
    EXPECT_THAT(core::read_text(store.paths.skills_dir / "local__c-its-fun/SKILL.md"),
                StartsWith("---\nname: 'C#: it''s fun'\ndescription: "))
        << "or else no agent reads it";
    EXPECT_TRUE(uninstall_skill(store, "local__c-its-fun"));
    fs::remove_all(store.paths.skills_dir / "local__x");
    const auto views = list_local_skills(store);
    ASSERT_EQ(views.size(), 4u);
    EXPECT_EQ(views[0].name, "__x__");
    EXPECT_EQ(views[0].suggestions[0], "SKILL.md 缺失或不可读，建议补一份标准技能说明");
    EXPECT_EQ(views[2].name, "My PDF_Tool");
    EXPECT_EQ(views[2].repo_label, "本地自建");
}

TEST_F(HubTest, AFailureBlocksNoName) {
    fs::create_directories(store.paths.staged_file);  // makes writing the file fail
    EXPECT_FALSE(create_local_skill(store, "x"));
    core::write_text(home / "skills/Weekly Report_v2/SKILL.md", "");
    EXPECT_FALSE(import_skill_to_library(store, "~/skills/Weekly Report_v2"));
    fs::remove(store.paths.staged_file);
    EXPECT_TRUE(create_local_skill(store, "x"));
    EXPECT_TRUE(import_skill_to_library(store, "~/skills/Weekly Report_v2"));
}

TEST_F(HubTest, SkillsGoToAgentsAndProjects) {
    for (const auto* name : {"a", "b"}) create_local_skill(store, name).value();
    const std::vector<std::string> both{"local__a", "local__b"};
    fs::create_directories(home / "projects/app");
    EXPECT_EQ(
        mount_skills_to_agents(store, both, {"claude-code", "codex"}, "~/projects/app").value(),
        6u);
    const fs::path project = home / "projects/app/.claude/skills";
    EXPECT_TRUE(fs::exists(project / "a/SKILL.md"));
    const auto view = list_local_skills(store).at(0);
    EXPECT_EQ(view.mounted_agents.at(1).name, "Codex ChatGPT");
    EXPECT_THAT(view.mounted_paths, ElementsAre(fs::canonical(project)));
    EXPECT_EQ(list_skill_agents(store).at(0).skills_count, 2u);

    EXPECT_EQ(unmount_skills_from_agents(store, both, {"dsh"}, {}).value(), 0u);
    EXPECT_EQ(unmount_skills_from_agents(store, {"local__a"}, {}, project.string() + "/").value(),
              1u);
    EXPECT_FALSE(fs::exists(project / "a"));
    EXPECT_TRUE(fs::exists(project / "b"));

    const std::string nowhere = "项目目录不存在：" + (home / "projects/ap").string();
    const struct {
        Texts skills, agents;
        std::optional<std::string> folder;
        std::string message;
    } refused[] = {
        {{}, {"codex"}, {}, "请至少选择一个技能"},
        {{"local__a"}, {}, " ", "请选择 Agent，或填写项目/自定义目录"},
        {{"x"}, {"codex"}, {}, "技能未入库：x"},
        {{"../x"}, {"codex"}, {}, "非法技能 ID：\"../x\""},
        {{"local__a"}, {"nobody"}, {}, "未找到 Agent：nobody"},
        {{"local__a"}, {}, "~/projects/ap", nowhere},
        {{"local__a"}, {}, "~/projects/ap/.claude/skills/", nowhere},
        {{"local__a"}, {}, "~/projects/ap/skills", nowhere},
    };
    for (const auto& c : refused)
        EXPECT_EQ(mount_skills_to_agents(store, c.skills, c.agents, c.folder).error().message,
                  c.message);
    EXPECT_FALSE(fs::exists(home / "projects/ap"));
}

TEST_F(HubTest, SkillsGoToNoFolderThatUpdatesReplace) {
    const fs::path marketplace = home / ".claude/plugins/marketplaces/m/plugins/p/skills";
    core::write_text(marketplace / "theirs/SKILL.md", "");
    create_local_skill(store, "a").value();
    EXPECT_EQ(list_skill_agents(store).at(0).skills_dir, home / ".claude/skills");
    EXPECT_EQ(mount_skills_to_agents(store, {"local__a"}, {"claude-code"}, {}).value(), 1u);
    EXPECT_TRUE(fs::exists(home / ".claude/skills/a"));
    EXPECT_FALSE(fs::exists(marketplace / "a"));
}

TEST_F(HubTest, AgentsSkillsAreTakenIntoTheLibrary) {
    const fs::path source = home / "skills/Weekly Report_v2";
    core::write_text(source / "SKILL.md", skill("周报"));
    core::write_text(home / "shared.md", "shared");
    fs::create_symlink(home / "shared.md", source / "link.md");
    const auto view = import_skill_to_library(store, " ~/skills/Weekly Report_v2/ ").value();
    EXPECT_EQ(view.id, "imported__weekly-report-v2");
    EXPECT_EQ(view.repo_label, "从客户端入库");
    EXPECT_EQ(core::read_text(store.paths.staged_skill_dir(view.id) / "link.md"), "shared");

    core::write_text(home / "SKILL.md", "");
    const std::pair<std::string, std::string> refused[] = {
        {"~/skills/Weekly Report_v2", "中控库已存在该技能：周报"},
        {"~/no-such-folder", "技能目录不存在：~/no-such-folder"},
        {"~/skills", "目录内没有 SKILL.md：" + (home / "skills").string()},
        {"~", "该目录包含技能库，无法入库：" + home.path().string()},
    };
    for (const auto& [from, message] : refused)
        EXPECT_EQ(import_skill_to_library(store, from).error().message, message);
    EXPECT_THAT(listed(), ElementsAre(view.id));
}

TEST_F(HubTest, PluginsOfClaudeCodeAreListed) {
    EXPECT_THAT(plugin_panel(store, "")->items, IsEmpty());
    for (const auto* file : {"b/x", "A/x", ".cache/x", "list.json"})
        core::write_text(home / ".claude/plugins" / file, "");
    core::write_text(home / ".claude/plugins/A/package.json", R"({"name":"plug"})");
    core::write_text(home / ".claude/plugins/b/package.json", R"({"name":7})");
    const auto panel = plugin_panel(store, "claude").value();
    ASSERT_EQ(panel.items.size(), 2u);
    EXPECT_EQ(panel.items[0].source, "plug");
    EXPECT_EQ(panel.items[1].source, std::nullopt);
    EXPECT_EQ(panel.guide.skills_path, home / ".claude/skills");
    EXPECT_EQ(plugin_panel(store, " CODEX ")->guide.client, "codex");
    store.user.home.clear();
    EXPECT_EQ(plugin_panel(store, "claude").error().message, "无法解析用户主目录");
}

}  // namespace
}  // namespace ravo::skills
