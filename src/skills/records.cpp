#include "skills/records.hpp"

#include <algorithm>

namespace ravo::skills {
namespace {

constexpr core::StoreTexts kStagedTexts{"list of installed skills not read",
                                        "list of installed skills not understood"};
constexpr core::StoreTexts kMountedTexts{"list of mounted skills not read",
                                         "list of mounted skills not understood"};

bool is_codex(std::string_view agent_id) {
    return core::equal_ignoring_case(agent_id, "codex");
}
bool is_claude(std::string_view agent_id) {
    return core::equal_ignoring_case(agent_id, "claude-code") ||
           core::equal_ignoring_case(agent_id, "claude");
}

std::optional<std::string> find(const std::map<std::string, std::string>& agents,
                                std::string_view id) {
    for (const auto& [agent, folder] : agents)
        if (core::equal_ignoring_case(agent, id)) return folder;
    return std::nullopt;
}

}  // namespace

void MountedSkillRecord::set_agent_mount(std::string_view agent_id, const std::string& folder) {
    agents.insert_or_assign(std::string(agent_id), folder);
    if (is_codex(agent_id)) codex_folder = folder;
    if (is_claude(agent_id)) claude_folder = folder_name = folder;
}

void MountedSkillRecord::clear_agent_mount(std::string_view agent_id) {
    const auto forget = [&](std::string_view id) {
        std::erase_if(
            agents, [&](const auto& agent) { return core::equal_ignoring_case(agent.first, id); });
    };
    forget(agent_id);
    if (is_codex(agent_id)) codex_folder.reset();
    if (!is_claude(agent_id)) return;
    forget("claude");
    claude_folder.reset();
    folder_name.reset();
}

std::vector<std::string> MountedSkillRecord::mounted_agent_ids() const {
    std::vector<std::string> ids;
    for (const auto& [id, folder] : agents) ids.push_back(id);
    if ((claude_folder || folder_name) && std::ranges::none_of(ids, is_claude))
        ids.emplace_back("claude-code");
    if (codex_folder && std::ranges::none_of(ids, is_codex)) ids.emplace_back("codex");
    std::ranges::sort(ids);
    const auto repeated = std::ranges::unique(
        ids, [](const auto& a, const auto& b) { return core::equal_ignoring_case(a, b); });
    ids.erase(repeated.begin(), repeated.end());
    return ids;
}

std::vector<std::string> MountedSkillRecord::mounted_custom_paths() const {
    std::vector<std::string> paths;
    for (const auto& [path, folder] : custom_paths) paths.push_back(path);
    return paths;
}

std::optional<std::string> MountedSkillRecord::claude_folder_name() const {
    if (claude_folder) return claude_folder;
    if (folder_name) return folder_name;
    if (auto folder = find(agents, "claude-code")) return folder;
    return find(agents, "claude");
}

std::optional<std::string> MountedSkillRecord::folder_for(std::string_view agent_id) const {
    if (auto folder = find(agents, agent_id)) return folder;
    if (is_codex(agent_id)) return codex_folder;
    if (is_claude(agent_id)) return claude_folder_name();
    return std::nullopt;
}

bool MountedSkillRecord::is_empty_mount() const {
    return mounted_agent_ids().empty() && custom_paths.empty();
}

StagedMeta load_staged_meta(const StorePaths& paths) {
    return core::load_store<StagedMeta>(paths.staged_file, kStagedTexts);
}

core::Result<void> save_staged_meta(const StorePaths& paths, const StagedMeta& staged) {
    if (auto made = paths.ensure_dirs(); !made) return made;
    return core::save_store(paths.staged_file, staged);
}

MountedMeta load_mounted_meta(const StorePaths& paths) {
    return core::load_store<MountedMeta>(paths.mounted_file, kMountedTexts);
}

core::Result<void> save_mounted_meta(const StorePaths& paths, MountedMeta mounted) {
    if (auto made = paths.ensure_dirs(); !made) return made;
    std::erase_if(mounted.skills, [](const auto& skill) { return skill.second.is_empty_mount(); });
    return core::save_store(paths.mounted_file, mounted);
}

}  // namespace ravo::skills
