#include "skills/views.hpp"

#include "skills/catalog.hpp"
#include "takeover/agent_adapters.hpp"

namespace ravo::skills {

std::vector<SkillRepoView> sorted_repo_views(const Store& store, SkillRepos repos) {
    std::map<std::string, std::size_t> counts;
    if (const auto catalog = build_catalog(store))
        for (const auto& item : *catalog) ++counts[item.repo_id];
    sort_repos(repos);
    std::vector<SkillRepoView> views;
    for (const auto& repo : repos)
        views.push_back({repo.id, repo.owner, repo.repo, repo.branch, repo.weight, repo.enabled,
                         repo.address(), repo.label(), repo.last_refresh_at, repo.last_error,
                         counts[repo.id]});
    return views;
}

core::Result<StoreClientPathsView> client_paths(const Store& store) {
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    const auto text = [](const core::Result<std::filesystem::path>& path) {
        return path ? path->string() : std::string();
    };
    return StoreClientPathsView{store.paths.skills_dir.string(),
                                text(takeover::canonical_skill_dir("claude-code", store.user.home)),
                                text(takeover::canonical_skill_dir("codex", store.user.home)),
                                text(claude_plugins_dir(store.user))};
}

}  // namespace ravo::skills
