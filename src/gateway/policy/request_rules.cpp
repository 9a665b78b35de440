#include "gateway/policy/request_rules.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/text.hpp"

namespace ravo::policy {
namespace {

using core::Error;
using core::Result;
using core::trim;

constexpr std::string_view kCodexMaxTokensId = "builtin-codex-max-tokens";
constexpr std::string_view kCodexToolRetryId = "builtin-codex-tool-retry";

bool is_header_name(std::string_view name) {
    return std::all_of(name.begin(), name.end(), [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '-';
    });
}

Result<void> validate(const RuleAction& action) {
    if (const auto* limit = std::get_if<SetDefaultMaxTokens>(&action)) {
        if (limit->value < 1 || limit->value > 200'000)
            return Error{
                fmt::format("默认 max_tokens 必须在 1..=200000 之间，当前为 {}", limit->value)};
    } else if (const auto* header = std::get_if<SetHeader>(&action)) {
        const auto name = trim(header->key);
        if (name.empty()) return Error{"请求头名称不能为空"};
        if (!is_header_name(name))
            return Error{fmt::format("请求头名称只能包含字母、数字和连字符: {}", name)};
    } else if (const auto* field = std::get_if<SetBodyField>(&action)) {
        if (trim(field->key).empty()) return Error{"请求体字段名不能为空"};
    } else if (const auto* retry = std::get_if<ToolTextRetry>(&action)) {
        if (retry->extra > 5)
            return Error{fmt::format("工具文本重试次数不能超过 5，当前为 {}", retry->extra)};
    }
    return {};
}

bool applies(const RuleScope& scope, const RuleContext& request) {
    if (std::holds_alternative<CodexScope>(scope)) return request.is_codex;
    const auto* agent = std::get_if<AgentScope>(&scope);
    if (!agent) return true;
    const auto label = trim(request.client_name);
    return !label.empty() && core::equal_ignoring_case(trim(agent->label), label);
}

std::vector<const RequestRule*> matching_rules(const std::vector<RequestRule>& rules,
                                               const RuleContext& request) {
    std::vector<const RequestRule*> matching;
    for (const auto& rule : rules)
        if (rule.enabled && applies(rule.scope, request)) matching.push_back(&rule);
    std::stable_sort(matching.begin(), matching.end(), [](const auto* a, const auto* b) {
        return a->scope.index() < b->scope.index();
    });
    return matching;
}

// Sets the value for a key. A key that is there already keeps its place.
void set_pair(RuleEffects::Pairs& pairs, std::string_view key, const std::string& value) {
    const auto name = trim(key);
    for (auto& pair : pairs) {
        if (pair.first != name) continue;
        pair.second = value;
        return;
    }
    pairs.emplace_back(name, value);
}

void add(const RuleAction& action, RuleEffects& effects) {
    if (const auto* limit = std::get_if<SetDefaultMaxTokens>(&action))
        effects.default_max_tokens = limit->value;
    else if (const auto* header = std::get_if<SetHeader>(&action))
        set_pair(effects.headers, header->key, header->value);
    else if (const auto* field = std::get_if<SetBodyField>(&action))
        set_pair(effects.body_fields, field->key, field->value);
    else if (const auto* retry = std::get_if<ToolTextRetry>(&action))
        effects.tool_text_retry = retry->extra;
}

bool codex_max_tokens_disabled(const std::vector<RequestRule>& rules) {
    bool disabled = false;
    for (const auto& rule : rules) {
        if (!std::holds_alternative<CodexScope>(rule.scope) ||
            std::none_of(rule.actions.begin(), rule.actions.end(), [](const RuleAction& action) {
                return std::holds_alternative<SetDefaultMaxTokens>(action);
            }))
            continue;
        if (rule.enabled) return false;
        disabled = true;
    }
    return disabled;
}

bool is_builtin_rule_id(std::string_view id) {
    return id == kCodexMaxTokensId || id == kCodexToolRetryId;
}

}  // namespace

std::vector<RequestRule> builtin_rules() {
    return {{std::string(kCodexMaxTokensId),
             "Codex 默认 max_tokens",
             CodexScope(),
             true,
             {SetDefaultMaxTokens{32768}}},
            {std::string(kCodexToolRetryId),
             "Codex 未调用工具时再要",
             CodexScope(),
             false,
             {ToolTextRetry{2}}}};
}

void RequestRulesFile::complete() {
    core::complete_ids(rules);
}

Result<void> validate(const RequestRule& rule, const std::vector<RequestRule>& rules) {
    const auto name = trim(rule.name);
    if (name.empty()) return Error{"规则名称不能为空"};
    if (rule.actions.empty()) return Error{"规则至少需要一个动作"};
    for (const auto& action : rule.actions)
        if (auto valid = validate(action); !valid) return valid;
    if (const auto* agent = std::get_if<AgentScope>(&rule.scope);
        agent && trim(agent->label).empty())
        return Error{"客户端标签不能为空"};
    for (const auto& other : rules)
        if (other.id != rule.id && trim(other.name) == name)
            return Error{fmt::format("规则名称已存在: {}", name)};
    return {};
}

RequestRule upsert(std::vector<RequestRule>& rules, RequestRule rule) {
    rule.id = core::settled_id(rule.id);
    rule.name = std::string(trim(rule.name));
    core::put_by_id(rules, rule);
    return rule;
}

Result<void> delete_rule(std::vector<RequestRule>& rules, std::string_view id) {
    RequestRule* rule = core::find_by_id(rules, id);
    if (!rule) return Error{fmt::format("未找到请求改写规则: {}", id)};
    if (is_builtin_rule_id(id))
        rule->enabled = false;
    else
        core::remove_by_id(rules, id);
    return {};
}

RuleEffects collect_effects(const std::vector<RequestRule>& rules, const RuleContext& request) {
    RuleEffects effects;
    for (const auto* rule : matching_rules(rules, request))
        for (const auto& action : rule->actions) add(action, effects);
    effects.codex_max_tokens_disabled = codex_max_tokens_disabled(rules);
    return effects;
}

}  // namespace ravo::policy
