#include "gateway/policy/request_rules.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using Rules = std::vector<RequestRule>;
using RulesStore = core::SharedStore<RequestRulesFile>;

RequestRule rule(std::string id, RuleScope scope, std::vector<RuleAction> actions,
                 bool enabled = true) {
    return {id, "rule " + id, scope, enabled, actions};
}

TEST(RequestRules, BuiltInRulesStandUntilAFileSaysOtherwise) {
    const core::TempDir dir;
    const core::LogCapture log;
    RulesStore store(dir.path());
    const auto remove = [&](std::string id) {
        return store.edit([&](RequestRulesFile& file) { return delete_rule(file.rules, id); });
    };
    EXPECT_EQ(remove("none").error().message, "未找到请求改写规则: none");
    EXPECT_FALSE(std::filesystem::exists(dir / "request-rules.json"));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(remove("builtin-codex-max-tokens"));
    const std::string text = core::read_text(dir / "request-rules.json");
    EXPECT_EQ(core::write_compact(core::parsed(text)),
              R"({"version":1,"rules":[{"id":"builtin-codex-max-tokens",)"
              R"("name":"Codex 默认 max_tokens","scope":{"kind":"codex"},"enabled":false,)"
              R"("actions":[{"type":"setDefaultMaxTokens","value":32768}]},)"
              R"({"id":"builtin-codex-tool-retry","name":"Codex 未调用工具时再要",)"
              R"("scope":{"kind":"codex"},"enabled":false,)"
              R"("actions":[{"type":"toolTextRetry","extra":2}]}]})");
    EXPECT_TRUE(log.lines().empty());

    core::write_text(dir / "request-rules.json", "{}");
    EXPECT_TRUE(RulesStore(dir.path()).copy().rules.empty());
    core::write_text(dir / "request-rules.json",
                     R"({"rules":[{"id":"","name":"","scope":{"kind":"global"},"actions":[]}]})");
    EXPECT_EQ(RulesStore(dir.path()).copy().rules.size(), 2u);
    EXPECT_TRUE(log.has("请求改写规则不是合法 JSON，按内置默认处理 error=missing field `enabled`"));
}

TEST(RequestRules, RefusesWhatMakesNoSense) {
    const Rules stored = {rule("1", GlobalScope(), {ToolTextRetry{1}})};
    const struct {
        RequestRule rule;
        const char* message;
    } cases[] = {
        {{"", " ", GlobalScope(), true, {}}, "规则名称不能为空"},
        {rule("2", GlobalScope(), {}), "规则至少需要一个动作"},
        {rule("2", GlobalScope(), {SetDefaultMaxTokens{200000}, SetDefaultMaxTokens{1}}),
         "accepted"},
        {rule("2", GlobalScope(), {SetDefaultMaxTokens{0}}),
         "默认 max_tokens 必须在 1..=200000 之间，当前为 0"},
        {rule("2", GlobalScope(), {SetDefaultMaxTokens{200001}}),
         "默认 max_tokens 必须在 1..=200000 之间，当前为 200001"},
        {rule("2", GlobalScope(), {SetHeader{" X-Team ", ""}}), "accepted"},
        {rule("2", GlobalScope(), {SetHeader{" ", ""}}), "请求头名称不能为空"},
        {rule("2", GlobalScope(), {SetHeader{" x_y ", ""}}),
         "请求头名称只能包含字母、数字和连字符: x_y"},
        {rule("2", GlobalScope(), {SetBodyField{" ", ""}}), "请求体字段名不能为空"},
        {rule("2", GlobalScope(), {ToolTextRetry{5}}), "accepted"},
        {rule("2", GlobalScope(), {ToolTextRetry{6}}), "工具文本重试次数不能超过 5，当前为 6"},
        {rule("2", AgentScope{" "}, {ToolTextRetry{1}}), "客户端标签不能为空"},
        {{"2", " rule 1 ", GlobalScope(), true, {ToolTextRetry{1}}}, "规则名称已存在: rule 1"},
        {{"1", " rule 1 ", GlobalScope(), true, {ToolTextRetry{1}}}, "accepted"},
        {{"2", "Rule 1", GlobalScope(), true, {ToolTextRetry{1}}}, "accepted"},
    };
    for (const auto& c : cases) {
        const auto result = validate(c.rule, stored);
        EXPECT_EQ(result ? "accepted" : result.error().message, c.message);
    }
}

TEST(RequestRules, TheNarrowerScopeGivesWay) {
    const Rules rules = {
        rule("1", GlobalScope(), {SetHeader{"x-a", "global"}}),
        rule("2", AgentScope{" Claude-Code "},
             {SetHeader{"x-a", "agent"}, SetHeader{"x-b", " b "}}),
        rule("3", DefaultScope(), {SetHeader{" x-a ", "default"}, SetBodyField{"n", "1"}}),
        rule("4", DefaultScope(), {SetBodyField{"n", "2"}, ToolTextRetry{1}, ToolTextRetry{3}}),
        rule("5", CodexScope(), {SetDefaultMaxTokens{5}}),
        rule("6", GlobalScope(), {SetBodyField{"n", "off"}}, false),
    };
    const RuleEffects agent = collect_effects(rules, {"claude-code ", false});
    EXPECT_EQ(agent.headers, (RuleEffects::Pairs{{"x-a", "global"}, {"x-b", " b "}}));
    EXPECT_EQ(agent.body_fields, (RuleEffects::Pairs{{"n", "2"}}));
    EXPECT_EQ(agent.tool_text_retry, 3u);
    EXPECT_FALSE(agent.default_max_tokens);

    const RuleEffects codex = collect_effects(rules, {"", true});
    EXPECT_EQ(codex.headers, (RuleEffects::Pairs{{"x-a", "global"}}));
    EXPECT_EQ(codex.default_max_tokens, 5u);
}

TEST(RequestRules, KnowsWhenCodexRequestsAreToHaveNoLimit) {
    Rules rules;
    const auto disabled = [&] { return collect_effects(rules, {}).codex_max_tokens_disabled; };
    EXPECT_FALSE(disabled());
    rules = builtin_rules();
    EXPECT_FALSE(disabled());
    rules[0].enabled = false;
    EXPECT_TRUE(disabled());
    upsert(rules, rule(" ", CodexScope(), {SetDefaultMaxTokens{9}}));
    EXPECT_EQ(rules.at(2).id.size(), 36u);
    EXPECT_FALSE(disabled());
}

}  // namespace
}  // namespace ravo::policy
