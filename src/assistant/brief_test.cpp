#include "assistant/brief.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;
using testing::HasSubstr;

namespace {

skills::LocalSkillView skill(std::string name, std::vector<std::string> triggers) {
    skills::LocalSkillView skill;
    skill.id = "id-" + name;
    skill.name = std::move(name);
    skill.triggers = std::move(triggers);
    return skill;
}

TEST(Brief, LongListsAreCutAndCounted) {
    LocalFacts facts;
    EXPECT_THAT(assistant_brief(true, facts),
                HasSubstr("- 已接管：未接管任何客户端\n- 本地技能 0 个：暂无\n"));
    for (int i = 0; i < 14; ++i) facts.skills.push_back(skill(std::to_string(i), {}));
    facts.repos = {"a", "b"};
    const std::string brief = assistant_brief(false, facts);
    EXPECT_THAT(
        brief,
        HasSubstr("- Local skills (14): 0 / 1 / 2 / 3 / 4 / 5 / 6 / 7 / 8 / 9 / 10 / 11 … +2\n"));
    EXPECT_THAT(brief, HasSubstr("- Skill repos (2): a / b\n"));
}

TEST(Brief, TellsHowTheGatewayIsDoing) {
    GatewayFacts facts{"http://127.0.0.1:8787", "/logs/ravo.log", {}, {}, {}};
    facts.providers.resize(3);
    facts.providers[0].name = facts.provider.name = "deepseek";
    facts.providers[1].enabled = facts.providers[2].enabled = false;
    EXPECT_THAT(gateway_facts_block(true, facts), HasSubstr("- 流量：暂无\n")) << "no figures yet";
    facts.traffic.emplace();
    EXPECT_THAT(gateway_facts_block(true, facts), HasSubstr("- 流量：本次运行还没有请求\n"));
    facts.traffic->total_requests = 10;
    facts.traffic->fail_rate_percent = 12.345f;
    facts.traffic->recent_channels.resize(2);
    facts.traffic->recent_channels[1].provider_name = "deepseek";
    facts.traffic->recent_channels[1].request_count = 10;
    facts.traffic->recent_channels[1].failed_count = 3;
    EXPECT_THAT(gateway_facts_block(false, facts),
                testing::StartsWith("\n[Gateway runtime (live, from the app)]\n"
                                    "- Listening: http://127.0.0.1:8787\n"
                                    "- Current model: kotai（deepseek）\n"
                                    "- Enabled upstreams 1/3: deepseek\n"
                                    "- Traffic: 10 requests this run (0 today), 12.3% failed, "
                                    "avg 0 ms, 0 in flight\n"
                                    "- Channels with failures: deepseek 3/10\n"
                                    "- Log file: /logs/ravo.log\n"));
}

TEST(Brief, NamesTheSkillsThatFitTheQuestion) {
    const skills::StorePaths paths("/ravo");
    const std::vector<skills::LocalSkillView> skills = {skill("pdf", {" PDF ", "扫描", ""}),
                                                        skill("x", {}), skill("Go", {"golang"})};
    const auto hints = [&](std::string_view ask) {
        return skill_hints_for_ask(false, ask, skills, paths);
    };
    EXPECT_EQ(hints(" "), "");
    EXPECT_EQ(hints("x marks the spot"), "");
    EXPECT_EQ(hints("把这个 pdf 扫描一下，用 GO"),
              "\n[Matched skills (read-only hint; cat SKILL.md to follow steps)]\n"
              "- pdf | triggers: PDF / 扫描 |  | " +
                  (paths.skills_dir / "id-pdf/SKILL.md").string() + "\n- Go | triggers: Go |  | " +
                  (paths.skills_dir / "id-Go/SKILL.md").string() + "\n");
    const std::vector<skills::LocalSkillView> four(4, skill("pdf", {}));
    const std::string lines = skill_hints_for_ask(true, "pdf", four, paths);
    EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 5);
}

}  // namespace
