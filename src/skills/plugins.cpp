#include "skills/plugins.hpp"

#include "core/text.hpp"
#include "skills/folders.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/plugins.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Result;

std::string skills_path(const Store& store, std::string_view agent, std::string_view otherwise) {
    const auto folder = takeover::canonical_skill_dir(agent, store.user.home);
    return folder ? folder->string() : std::string(otherwise);
}

PluginInstallGuide codex_guide(const Store& store) {
    return {
        "codex",
        "Codex 技能与扩展",
        "Codex 与 Claude Code 共用 SKILL.md 格式，但发现路径不同。RAVO 商店可将同一技能挂到 Codex "
        "用户目录；插件体系与 Claude Code Marketplace 不同，请使用 Codex 官方方式管理扩展。",
        {"在 Codex CLI 中输入 /skills 浏览已安装技能",
         "在 Codex CLI 中输入 $skill-name 显式调用技能",
         "在终端执行：codex（进入交互后使用上述命令）"},
        "https://developers.openai.com/codex/skills",
        skills_path(store, "codex", "~/.agents/skills"),
        std::nullopt};
}

PluginInstallGuide claude_guide(const Store& store) {
    const auto plugins = claude_plugins_dir(store.user);
    return {
        "claude",
        "Claude Code 插件安装",
        "RAVO 暂不提供插件在线安装。请在终端或 Claude Code "
        "内使用官方命令安装插件；技能与插件独立，技能请在本页「技能」或「发现技能」管理。",
        {"在 Claude Code 交互界面输入：/plugin", "在终端执行：claude plugin install <插件名或仓库>",
         "示例：claude plugin install anthropics/claude-code"},
        "https://code.claude.com/docs/en/plugins",
        skills_path(store, "claude-code", "~/.claude/skills"),
        plugins ? std::optional(plugins->string()) : std::nullopt};
}

std::optional<std::string> package_name(const fs::path& plugin) {
    const auto text = core::read_file(plugin / "package.json");
    if (!text) return std::nullopt;
    const auto package = core::parse_json(*text);
    const auto name = package ? core::as_text(core::find(&*package, "name")) : std::nullopt;
    return name ? std::optional(std::string(*name)) : std::nullopt;
}

Result<std::vector<PluginItemView>> list_claude_plugins(const Store& store) {
    const auto folder = claude_plugins_dir(store.user);
    if (!folder) return folder.error();
    std::vector<PluginItemView> views;
    if (!core::is_entry(*folder)) return views;
    const auto plugins = takeover::plugins_in(*folder);
    if (!plugins) return plugins.error();
    for (const auto& plugin : *plugins)
        views.push_back({plugin.name, plugin.folder.string(),
                         plugin.marketplace.empty() ? package_name(plugin.folder)
                                                    : std::optional(plugin.marketplace)});
    return views;
}

}  // namespace

Result<PluginPanelView> plugin_panel(const Store& store, std::string_view client) {
    if (core::lower(core::trim(client)) == "codex") return PluginPanelView{{}, codex_guide(store)};
    auto plugins = list_claude_plugins(store);
    if (!plugins) return plugins.error();
    return PluginPanelView{std::move(*plugins), claude_guide(store)};
}

}  // namespace ravo::skills
