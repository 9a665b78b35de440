#include "app/workspace_rules.hpp"

#include "core/text.hpp"
#include "gateway/webhook.hpp"

namespace ravo::app {
namespace {

using core::Error, core::Result;
using settings::AppConfig;

constexpr std::size_t kLongestText = 8000;  // characters
constexpr std::size_t kMostHabits = 20;

template <class Change>
net::Task<Result<AppConfig>> edit_rules(AppRuntime& runtime, Change change) {
    auto edit = [change = std::move(change)](AppConfig& config) { change(config.workspace_rules); };
    const auto saved = co_await runtime.edit_config(std::move(edit));
    if (!saved) co_return saved.error();
    co_return **saved;
}

}  // namespace

net::Task<Result<AppConfig>> set_workspace_rules(AppRuntime& runtime,
                                                 settings::WorkspaceRules rules) {
    rules.rules_text = std::string(core::trim(rules.rules_text));
    rules.normalize();
    if (core::count_characters(rules.rules_text) > kLongestText)
        co_return Error{"全局规则过长（最多约 8000 字）"};
    if (rules.doc_habits.size() > kMostHabits) co_return Error{"文档习惯最多 20 条"};
    auto change = [rules](settings::WorkspaceRules& stored) { stored = rules; };
    co_return co_await edit_rules(runtime, std::move(change));
}

net::Task<Result<AppConfig>> set_workspace_inject_template(AppRuntime& runtime, std::string text) {
    text = std::string(core::trim(text));
    if (core::count_characters(text) > kLongestText)
        co_return Error{"注入文案过长（最多约 8000 字）"};
    auto change = [text](settings::WorkspaceRules& stored) { stored.inject_template = text; };
    co_return co_await edit_rules(runtime, std::move(change));
}

std::string default_workspace_inject_template(AppRuntime&) {
    return std::string(settings::kBuiltinDocTemplate);
}

net::Task<Result<std::string>> test_workspace_notify(AppRuntime& runtime) {
    const auto config = runtime.config_store->config();
    const std::string webhook(core::trim(config->workspace_rules.notify_webhook));
    if (!config->workspace_rules.notify_enabled) co_return Error{"请先启用 Webhook 通知"};
    if (webhook.empty()) co_return Error{"请先填写 Webhook"};
    const auto sent = co_await gateway::send_to_webhook(webhook, "RAVO 测试",
                                                        "### RAVO 全局规则\nWebhook 通知已连通。");
    if (!sent) co_return sent.error();
    co_return std::string("已发送测试消息");
}

}  // namespace ravo::app
