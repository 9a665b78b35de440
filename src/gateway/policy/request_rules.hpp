// Request rules: what the user changes in requests without touching the clients.
//
// A rule has a scope (which requests) and actions (what changes). For each request, the actions of
// all rules that apply are combined into one set of effects, and the gateway carries them out. The
// rules are kept in a core::SharedStore<RequestRulesFile>.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/shared_store.hpp"

namespace ravo::policy {

// The scopes. When two rules disagree, the rule whose scope is later in this list wins.
struct DefaultScope {
    static constexpr core::Tag tag{"kind", "default"};
    static constexpr std::string_view record_name = "DefaultScope";
    static constexpr auto fields = core::Fields{};
};
struct CodexScope {
    static constexpr core::Tag tag{"kind", "codex"};
    static constexpr std::string_view record_name = "CodexScope";
    static constexpr auto fields = core::Fields{};
};
struct AgentScope {
    std::string label;  // the client's name, in upper or lower case

    static constexpr core::Tag tag{"kind", "agent"};
    static constexpr std::string_view record_name = "AgentScope";
    static constexpr auto fields = core::Fields{core::required("label", &AgentScope::label)};
};
struct GlobalScope {
    static constexpr core::Tag tag{"kind", "global"};
    static constexpr std::string_view record_name = "GlobalScope";
    static constexpr auto fields = core::Fields{};
};
using RuleScope = std::variant<DefaultScope, CodexScope, AgentScope, GlobalScope>;

// The actions.
struct SetDefaultMaxTokens {
    std::uint32_t value = 0;  // for requests without a limit

    static constexpr core::Tag tag{"type", "setDefaultMaxTokens"};
    static constexpr std::string_view record_name = "SetDefaultMaxTokens";
    static constexpr auto fields =
        core::Fields{core::required("value", &SetDefaultMaxTokens::value)};
};
struct SetHeader {
    std::string key, value;

    static constexpr core::Tag tag{"type", "setHeader"};
    static constexpr std::string_view record_name = "SetHeader";
    static constexpr auto fields = core::Fields{core::required("key", &SetHeader::key),
                                                core::required("value", &SetHeader::value)};
};
struct SetBodyField {
    std::string key, value;  // a value that is no JSON is used as text

    static constexpr core::Tag tag{"type", "setBodyField"};
    static constexpr std::string_view record_name = "SetBodyField";
    static constexpr auto fields = core::Fields{core::required("key", &SetBodyField::key),
                                                core::required("value", &SetBodyField::value)};
};
struct ToolTextRetry {
    std::uint32_t extra = 0;  // how often a model is asked again when it calls no tool

    static constexpr core::Tag tag{"type", "toolTextRetry"};
    static constexpr std::string_view record_name = "ToolTextRetry";
    static constexpr auto fields = core::Fields{core::required("extra", &ToolTextRetry::extra)};
};
using RuleAction = std::variant<SetDefaultMaxTokens, SetHeader, SetBodyField, ToolTextRetry>;

struct RequestRule {
    std::string id;
    std::string name;
    RuleScope scope;
    bool enabled = true;
    std::vector<RuleAction> actions;

    static constexpr std::string_view record_name = "RequestRule";
    static constexpr auto fields = core::Fields{
        core::required("id", &RequestRule::id),
        core::required("name", &RequestRule::name),
        core::required("scope", &RequestRule::scope),
        core::required("enabled", &RequestRule::enabled),
        core::required("actions", &RequestRule::actions),
    };
};

// The rules of a user who has no rules file yet. They can be edited and switched off, but not
// removed.
std::vector<RequestRule> builtin_rules();

struct RequestRulesFile {
    core::StoreVersion version;
    std::vector<RequestRule> rules = builtin_rules();

    void complete();

    static constexpr std::string_view file_name = "request-rules.json";
    static constexpr core::StoreTexts texts{"读取请求改写规则失败，按内置默认处理",
                                            "请求改写规则不是合法 JSON，按内置默认处理"};
    static constexpr std::string_view record_name = "RequestRulesFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &RequestRulesFile::version),
        core::defaulted("rules", &RequestRulesFile::rules, std::initializer_list<RequestRule>{}),
    };
};

// Checks whether a rule may be stored. Call this before upsert, with the rule exactly as a page
// sent it.
core::Result<void> validate(const RequestRule& rule, const std::vector<RequestRule>& rules);

// Replaces the rule with the same id, or adds a new one. Returns the stored rule.
RequestRule upsert(std::vector<RequestRule>& rules, RequestRule rule);

// Removes a rule. A built-in rule is only switched off.
core::Result<void> delete_rule(std::vector<RequestRule>& rules, std::string_view id);

// What rules can know about a request.
struct RuleContext {
    std::string client_name;
    bool is_codex = false;
};

struct RuleEffects {
    using Pairs = std::vector<std::pair<std::string, std::string>>;

    Pairs headers;
    Pairs body_fields;
    std::optional<std::uint32_t> default_max_tokens;
    std::optional<std::uint32_t> tool_text_retry;
    // True when the user has switched off every rule that gives Codex requests a limit. Such
    // requests then get no limit at all.
    bool codex_max_tokens_disabled = false;
};

RuleEffects collect_effects(const std::vector<RequestRule>& rules, const RuleContext& request);

}  // namespace ravo::policy
