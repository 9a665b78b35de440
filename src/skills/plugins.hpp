// Explains how to manage plug-ins and skills in Claude Code and Codex, and lists the plug-ins of
// Claude Code. The store itself installs no plug-ins.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct PluginItemView {
    std::string name;
    std::string path;
    std::optional<std::string> source;  // its marketplace, or the name in its package.json

    static constexpr std::string_view record_name = "PluginItemView";
    static constexpr auto fields = core::Fields{core::required("name", &PluginItemView::name),
                                                core::required("path", &PluginItemView::path),
                                                core::optional("source", &PluginItemView::source)};
};

struct PluginInstallGuide {
    std::string client;  // "claude" or "codex"
    std::string title;
    std::string summary;
    std::vector<std::string> commands;
    std::optional<std::string> docs_url;
    std::string skills_path;
    std::optional<std::string> plugins_path;

    static constexpr std::string_view record_name = "PluginInstallGuide";
    static constexpr auto fields = core::Fields{
        core::required("client", &PluginInstallGuide::client),
        core::required("title", &PluginInstallGuide::title),
        core::required("summary", &PluginInstallGuide::summary),
        core::required("commands", &PluginInstallGuide::commands),
        core::optional("docs_url", &PluginInstallGuide::docs_url),
        core::required("skills_path", &PluginInstallGuide::skills_path),
        core::optional("plugins_path", &PluginInstallGuide::plugins_path),
    };
};

struct PluginPanelView {
    std::vector<PluginItemView> items;
    PluginInstallGuide guide;

    static constexpr std::string_view record_name = "PluginPanelView";
    static constexpr auto fields = core::Fields{core::required("items", &PluginPanelView::items),
                                                core::required("guide", &PluginPanelView::guide)};
};

// Any `client` except "codex" means Claude Code.
core::Result<PluginPanelView> plugin_panel(const Store& store, std::string_view client);

}  // namespace ravo::skills
