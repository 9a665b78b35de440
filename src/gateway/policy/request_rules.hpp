// Request rules: what the user changes in requests without touching the clients.
//
// A rule has a scope (which requests) and actions (what changes). For each request, the actions of
// all rules that apply are folded into one set of effects, which the gateway then carries out.
// The rules are kept in a core::SharedStore<RequestRulesFile>.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/shared_store.hpp"

namespace ravo::policy {

// The scopes. Where rules disagree, that of the later scope in this list wins.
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
    std::string label;  // of the client, in any letter case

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
    std::uint32_t value = 0;  // for requests without a limit of their own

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
    std::string key, value;  // the value is JSON, or else a text

    static constexpr core::Tag tag{"type", "setBodyField"};
    static constexpr std::string_view record_name = "SetBodyField";
    static constexpr auto fields = core::Fields{core::required("key", &SetBodyField::key),
                                                core::required("value", &SetBodyField::value)};
};
struct ToolTextRetry {
    std::uint32_t extra = 0;  // attempts after an answer without the tool call that was due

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

// In force until a file says otherwise. They can be edited and switched off, never removed.
std::vector<RequestRule> builtin_rules();
bool is_builtin_rule_id(std::string_view id);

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

// Whether a rule may be stored, exactly as a page sent it. Call it before upsert.
core::Result<void> validate(const RequestRule& rule, const std::vector<RequestRule>& rules);

// Stores a rule under its id, or as a new one. Returns what is stored.
RequestRule upsert(std::vector<RequestRule>& rules, RequestRule rule);

// Removes a rule; a built-in one is switched off instead.
core::Result<void> delete_rule(std::vector<RequestRule>& rules, std::string_view id);

// A request, as the rules see it.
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
    // The user switched off every rule that gives Codex requests a limit: they get none at all.
    bool codex_max_tokens_disabled = false;
};

RuleEffects collect_effects(const std::vector<RequestRule>& rules, const RuleContext& request);

}  // namespace ravo::policy
