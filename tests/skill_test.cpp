/*
 * Runs the skill commands of the real program against a small local git repository, then compares
 * the printed text and the files left in the home folder. The fixture creates that repository and
 * the git settings that lead to it before a test issues its first command. Within a test the
 * commands share one home folder and build on each other's results, so their order matters.
 */
#include <gmock/gmock.h>

#include "core/text.hpp"
#include "ravo_cli.hpp"

using namespace ravo;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// Uses a repository on this disk in place of the one on GitHub.
class SkillProgram : public testing::Test {
protected:
    SkillProgram() {
        const fs::path github = ravo_cli.home / "github", skills = github / "anthropics/skills";
        ravo_cli.environment.set("GIT_CONFIG_COUNT", "1");
        ravo_cli.environment.set("GIT_CONFIG_KEY_0",
                                 "url.file://" + github.string() + "/.insteadOf");
        ravo_cli.environment.set("GIT_CONFIG_VALUE_0", "https://github.com/");
        // The name holds an escape byte. The tests expect a space in its place, hence the two
        // spaces in "PDF  [2Jtools".
        core::write_text(
            skills / "pdf/SKILL.md",
            "---\nname: PDF \x1b[2Jtools\ndescription: Fills forms in React\n---\nwords");
        core::write_text(skills / "vue/SKILL.md", "---\nname: Vue\n---\n");
        // The commit carries its own identity because the temporary home has no git settings.
        for (const auto* command : {"init -q -b main", "add -A",
                                    "-c user.name=t -c user.email=t@example.com commit -qm ."})
            git(skills, command);
    }
    void git(const fs::path& folder, std::string_view command) {
        // Quotes have no meaning here, so no argument may contain a space.
        const auto words = core::split(command, ' ');
        platform::run_hidden({"git", {words.begin(), words.end()}, ravo_cli.environment, folder})
            .value();
    }
    std::string output(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "skill");
        const auto finished = ravo_cli.run(std::move(arguments));
        return finished.output + finished.error_output;
    }

    RavoCli ravo_cli;
};

TEST_F(SkillProgram, FindsInstallsAndMountsASkillAndGivesTheUsersOwnBack) {
    const std::string id = "anthropics-skills__pdf";
    const fs::path own = ravo_cli.home / ".claude/skills/pdf/SKILL.md";
    // Occupies the path that mounting needs, so uninstalling has something to restore.
    core::write_text(own, "mine");

    EXPECT_EQ(output({"search", "PDF"}),
              id + " | PDF  [2Jtools | anthropics/skills\n  Fills forms in React\n");
    EXPECT_EQ(output({"search", "REACTOR"}), "未找到匹配 \"REACTOR\" 的技能\n");
    EXPECT_EQ(output({"list"}), "暂无已安装技能\n");
    EXPECT_EQ(output({"install", id}), "已安装：" + id + "\n");
    EXPECT_THAT(output({"list"}), testing::EndsWith(" | 未挂载\n"));
    EXPECT_EQ(output({"mount", id, "--target", "both"}), "已挂载 " + id + " 到 Both\n");
    EXPECT_THAT(output({"list"}), testing::EndsWith(" | 已挂载(claude+codex)\n"));
    // The skill file has five lines, below the limit of 30, so it appears whole.
    EXPECT_THAT(output({"info", id}),
                testing::EndsWith("\n\n--- SKILL.md 前 30 行 ---\n---\nname: PDF  [2Jtools\n"
                                  "description: Fills forms in React\n---\nwords\n"));
    EXPECT_THAT(core::read_text(own), HasSubstr("tools"));
    EXPECT_TRUE(fs::exists(ravo_cli.home / ".agents/skills/pdf/SKILL.md"));

    EXPECT_EQ(output({"uninstall", id}), "已卸载：" + id + "\n");
    EXPECT_EQ(core::read_text(own), "mine");
    EXPECT_FALSE(fs::exists(ravo_cli.home / ".agents/skills/pdf"));
    EXPECT_THAT(output({"install", "../x"}), testing::EndsWith("Error: 非法技能 ID：\"../x\"\n"));
}

TEST_F(SkillProgram, SuggestsWhatFitsTheProject) {
    const fs::path project = ravo_cli.home / "project";
    const auto suggest = [&] {
        return platform::run_hidden({RAVO_CLI, {"skill", "suggest"}, ravo_cli.environment, project})
            .value()
            .output;
    };
    output({"search", ""});
    fs::create_directories(project);
    EXPECT_EQ(suggest(), "当前目录无明显项目特征，未给出建议\n");
    // The files are empty, so only their names can reveal the project type. The capitals in
    // App.CSPROJ check that case is ignored.
    for (const auto* file : {"package.json", "tsconfig.json", "App.CSPROJ"})
        core::write_text(project / file, "");
    // Each skill matches one tag: "react" in the PDF description and "vue" in the other's name.
    EXPECT_EQ(suggest(),
              "检测到项目特征: javascript, typescript, node, react, vue, csharp, dotnet, .net\n"
              "推荐技能：\n"
              "  [score=1] anthropics-skills__pdf | PDF  [2Jtools\n"
              "  [score=1] anthropics-skills__vue | Vue\n");
    output({"install", "anthropics-skills__pdf"});
    EXPECT_THAT(suggest(), testing::Not(HasSubstr("__pdf")));
}

}  // namespace
