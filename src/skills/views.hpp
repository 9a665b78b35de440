// Repositories and folders in the form for pages.
#pragma once

#include <string>
#include <vector>

#include "skills/repos.hpp"

namespace ravo::skills {

struct SkillRepoView {
    std::string id;
    std::string owner;
    std::string repo;
    std::string branch;
    std::int32_t weight = 0;
    bool enabled = false;
    std::string clone_url;
    std::string label;
    std::optional<std::string> last_refresh_at;
    std::optional<std::string> last_error;
    std::size_t skill_count = 0;  // the number of skills in its clone

    static constexpr std::string_view record_name = "SkillRepoView";
    static constexpr auto fields = core::Fields{
        core::required("id", &SkillRepoView::id),
        core::required("owner", &SkillRepoView::owner),
        core::required("repo", &SkillRepoView::repo),
        core::required("branch", &SkillRepoView::branch),
        core::required("weight", &SkillRepoView::weight),
        core::required("enabled", &SkillRepoView::enabled),
        core::required("clone_url", &SkillRepoView::clone_url),
        core::required("label", &SkillRepoView::label),
        core::optional("last_refresh_at", &SkillRepoView::last_refresh_at),
        core::optional("last_error", &SkillRepoView::last_error),
        core::required("skill_count", &SkillRepoView::skill_count),
    };
};

std::vector<SkillRepoView> sorted_repo_views(const Store& store, SkillRepos repos);

// A path is empty when it is unknown.
struct StoreClientPathsView {
    std::string staging_dir;
    std::string claude_skills;
    std::string codex_skills;
    std::string claude_plugins;

    static constexpr std::string_view record_name = "StoreClientPathsView";
    static constexpr auto fields = core::Fields{
        core::required("staging_dir", &StoreClientPathsView::staging_dir),
        core::required("claude_skills", &StoreClientPathsView::claude_skills),
        core::required("codex_skills", &StoreClientPathsView::codex_skills),
        core::required("claude_plugins", &StoreClientPathsView::claude_plugins),
    };
};

core::Result<StoreClientPathsView> client_paths(const Store& store);

}  // namespace ravo::skills
