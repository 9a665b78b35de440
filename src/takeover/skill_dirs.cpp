#include "takeover/skill_dirs.hpp"

#include <algorithm>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;

// The folders in a folder, in the order of the file system. What can't be read has none.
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

// Without what makes no difference: "a//b/./" is "a/b".
fs::path plain(const fs::path& path) {
    fs::path plain;
    for (const auto& part : path)
        if (!part.empty() && part != ".") plain /= part;
    return plain;
}

bool is_one_of(std::string_view id, std::initializer_list<std::string_view> ids) {
    return std::ranges::any_of(ids,
                               [&](auto other) { return core::equal_ignoring_case(id, other); });
}

bool is_opencode(const TakeoverProfile& profile) {
    return core::contains(core::ascii_lower(profile.id), "opencode") ||
           core::contains(core::ascii_lower(profile.name), "opencode");
}
bool is_claude(const TakeoverProfile& profile) {
    return is_one_of(profile.id, {"claude", "claude-code"});
}

void add_repository_folders(std::vector<fs::path>& folders, const fs::path& home) {
    const auto repositories = expand_home("~/.dev-agents/repos", home);
    if (!repositories) return;
    for (const auto& repository : folders_in(*repositories)) {
        const fs::path skills = repository / "skills";
        if (count_skills_in_dir(skills) > 0) add_folder(folders, skills);
        for (const auto& folder : folders_in(repository))
            if (count_skills_in_dir(folder) > 0) add_folder(folders, folder);
    }
}

void add_marketplace_folders(std::vector<fs::path>& folders, const fs::path& home) {
    const auto marketplaces = expand_home("~/.claude/plugins/marketplaces", home);
    if (!marketplaces) return;
    for (const auto& marketplace : folders_in(*marketplaces))
        for (const auto* group : {"plugins", "external_plugins"})
            for (const auto& plugin : folders_in(marketplace / group))
                if (count_skills_in_dir(plugin / "skills") > 0)
                    add_folder(folders, plugin / "skills");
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
    if (is_opencode(profile))
        for (const auto folder : by_id("opencode")->skill_dirs)
            add_folder(folders, expand_home(folder, user.home));
    if (is_claude(profile))
        if (const auto own = canonical_skill_dir("claude-code", user.home))
            add_folder(folders, *own);
    return folders;
}

std::vector<fs::path> collect_skill_dirs(const TakeoverProfile& profile, const User& user) {
    std::vector<fs::path> folders = own_skill_dirs(profile, user);
    if (is_opencode(profile)) add_repository_folders(folders, user.home);
    if (is_claude(profile)) add_marketplace_folders(folders, user.home);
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
    if (!is_claude(profile) && !core::contains(core::ascii_lower(profile.protocol), "anthropic"))
        return 0;
    const auto plugins = expand_home("~/.claude/plugins", user.home);
    return plugins ? folders_in(*plugins).size() : 0;
}

void add_folder(std::vector<fs::path>& folders, const std::optional<fs::path>& folder) {
    std::error_code error;
    if (!folder || !fs::is_directory(*folder, error)) return;
    const fs::path added = plain(*folder);
    if (std::ranges::find(folders, added) == folders.end()) folders.push_back(added);
}

}  // namespace ravo::takeover
