#include "app/workspace_rules.hpp"

#include <gtest/gtest.h>

#include "app/testing.hpp"

using namespace ravo;
using namespace ravo::app;

namespace {

struct WorkspaceRules : testing::Test {
    std::string set(std::size_t characters, std::size_t habits) {
        settings::WorkspaceRules rules;
        rules.rules_text = "\n " + std::string(characters, 'x') + " ";
        rules.doc_habits.clear();
        for (std::size_t i = 0; i < habits; ++i)
            rules.doc_habits.push_back({true, "docs/" + std::to_string(i), ""});
        rules.doc_habits.push_back({true, "  ", ""});
        return failure_of(program.wait(set_workspace_rules(runtime, rules)));
    }
    std::string notify(bool enabled, std::string webhook) {
        program.store
            ->edit_config([&](settings::AppConfig& config) {
                config.workspace_rules.notify_enabled = enabled;
                config.workspace_rules.notify_webhook = webhook;
            })
            .value();
        const auto said = program.wait(test_workspace_notify(runtime));
        return said ? *said : said.error().message;
    }

    net::ScriptedUpstream robot;
    TestProgram program;
    AppRuntime& runtime = *program.runtime;
};

}  // namespace

TEST_F(WorkspaceRules, StayWithinWhatAgentsCanBear) {
    EXPECT_EQ(set(8000, 19), "") << "a habit for AGENTS.md comes on top";
    EXPECT_EQ(program.config()->workspace_rules.rules_text.size(), 8000u);
    EXPECT_EQ(set(8001, 20), "全局规则过长（最多约 8000 字）");
    EXPECT_EQ(set(1, 20), "文档习惯最多 20 条");
    EXPECT_EQ(program.config()->workspace_rules.rules_text.size(), 8000u);

    const auto set_template = [&](const std::string& text) {
        return program.wait(set_workspace_inject_template(runtime, text));
    };
    EXPECT_EQ(set_template(" mine {docs} ").value().workspace_rules.inject_template, "mine {docs}");
    EXPECT_EQ(failure_of(set_template(std::string(8001, 'x'))), "注入文案过长（最多约 8000 字）");
    const std::string own = " " + default_workspace_inject_template(runtime) + "\n";
    EXPECT_EQ(set_template(own).value().workspace_rules.inject_template, "");
}

TEST_F(WorkspaceRules, TheWebhookCanBeTried) {
    EXPECT_EQ(notify(false, robot.url()), "请先启用 Webhook 通知");
    EXPECT_EQ(notify(true, " "), "请先填写 Webhook");
    EXPECT_TRUE(robot.requests().empty());
    for (const auto& [answer, said] : std::initializer_list<std::pair<net::Answer, const char*>>{
             {{.body = ""}, "已发送测试消息"},
             {{.body = R"({"errcode":1})"}, "webhook errcode=1: unknown"},
             {{.status = 404, .body = "gone"}, "webhook 返回 HTTP 404: gone"},
             {net::Answer::hang_up(), "webhook 请求失败"}}) {
        robot.answers({answer});
        EXPECT_EQ(notify(true, robot.url("/robot")), said);
    }
    EXPECT_EQ(robot.requests()[0].body,
              R"({"markdown":{"text":"### RAVO 全局规则\nWebhook 通知已连通。",)"
              R"("title":"RAVO 测试"},"msgtype":"markdown"})");
}
