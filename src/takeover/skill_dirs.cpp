#include "takeover/skill_dirs.hpp"

#include <algorithm>
#include <iterator>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/plugins.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;

// Returns the folders in a folder, in the order of the file system. If the folder can't be read,
// there are none.
std::vector<fs::path> folders_in(const fs::path& folder) {
    std::vector<fs::path> folders;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code ignored;
        if (fs::is_directory(entry->path(), ignored)) folders.push_back(entry->path());
    }
    return folders;
}

// Removes the parts of a path that have no effect: "a//b/./" becomes "a/b".
fs::path plain(const fs::path& path) {
    fs::path plain;
    for (const auto& part : path)
        if (!part.empty() && part != ".") plain /= part;
    return plain;
}

// Adds a folder to the end of the list if it exists and is not in the list yet.
void add_folder(std::vector<fs::path>& folders, const std::optional<fs::path>& folder) {
    std::error_code error;
    if (!folder || !fs::is_directory(*folder, error)) return;
    const fs::path added = plain(*folder);
    if (std::ranges::find(folders, added) == folders.end()) folders.push_back(added);
}

// Returns the agent's entry in the table of agents, or null. A profile that the user added may also
// be for a known agent.
const AgentAdapter* known_agent(const TakeoverProfile& profile) {
    if (const auto* agent = by_id(profile.id)) return agent;
    if (core::equal_ignoring_case(profile.id, "claude")) return by_id("claude-code");
    for (const auto& text : {profile.id, profile.name})
        if (core::contains(core::ascii_lower(text), "opencode")) return by_id("opencode");
    return nullptr;
}

// Returns all paths that match a pattern. In the pattern, "*" stands for any folder.
std::vector<fs::path> matching_folders(const fs::path& pattern) {
    std::vector<fs::path> found{pattern.root_path()};
    for (const auto& part : pattern.relative_path()) {
        std::vector<fs::path> next;
        for (const auto& folder : found)
            if (part != "*")
                next.push_back(folder / part);
            else
                std::ranges::move(folders_in(folder), std::back_inserter(next));
        found = std::move(next);
    }
    return found;
}

}  // namespace

std::vector<fs::path> declared_skill_dirs(const TakeoverProfile& profile, const User& user) {
    std::vector<fs::path> folders;
    for (const auto& folder : profile.skill_dirs)
        add_folder(folders, expand_home(folder, user.home));
    if (const auto* adapter = by_id(profile.id))
        for (const auto folder : adapter->skill_dirs)
            add_folder(folders, expand_home(folder, user.home));
    return folders;
}

std::vector<fs::path> own_skill_dirs(const TakeoverProfile& profile, const User& user) {
    std::vector<fs::path> folders = declared_skill_dirs(profile, user);
    if (!by_id(profile.id)) add_folder(folders, expand_home("~/.agents/skills", user.home));
    if (const auto settings = resolved_settings_path(profile, user))
        add_folder(folders, *settings / "skills");
    if (const auto* agent = known_agent(profile))
        for (const auto folder : agent->skill_dirs)
            add_folder(folders, expand_home(folder, user.home));
    return folders;
}

std::vector<fs::path> collect_skill_dirs(const TakeoverProfile& profile, const User& user) {
    std::vector<fs::path> folders = own_skill_dirs(profile, user);
    if (const auto* agent = known_agent(profile))
        for (const auto pattern : agent->skill_collections)
            if (const auto path = expand_home(pattern, user.home))
                for (const auto& folder : matching_folders(*path))
                    if (count_skills_in_dir(folder) > 0) add_folder(folders, folder);
    return folders;
}

std::size_t count_skills_in_dir(const fs::path& folder) {
    return static_cast<std::size_t>(
        std::ranges::count_if(folders_in(folder), [](const fs::path& skill) {
            std::error_code error;
            return fs::is_regular_file(skill / "SKILL.md", error);
        }));
}

std::size_t count_profile_plugins(const TakeoverProfile& profile, const User& user) {
    if (known_agent(profile) != by_id("claude-code") &&
        !core::contains(core::ascii_lower(profile.protocol), "anthropic"))
        return 0;
    const auto folder = expand_home("~/.claude/plugins", user.home);
    if (!folder) return 0;
    const auto plugins = plugins_in(*folder);
    return plugins ? plugins->size() : 0;
}

}  // namespace ravo::takeover
