// Brings the clones of skill repositories up to date.
//
// An old clone is used until the new one is complete, so nothing is lost without a network. The
// list of repositories stores the result of each refresh. These functions wait for git, which can
// take minutes.
#pragma once

#include <string>
#include <string_view>

#include "skills/repos.hpp"

namespace ravo::skills {

// Returns the address for git. GitHub is reached through the mirror that the user has set.
std::string resolve_clone_url(const SkillRepo& repo, std::string_view proxy_prefix);

core::Result<SkillRepo> refresh_repo_by_id(const Store& store, std::string_view id);
// Refreshes all enabled repositories. Returns the whole list with their errors.
core::Result<SkillRepos> refresh_all_repos(const Store& store);

// Checks whether a repository has this branch. The repository need not be on the list. Returns a
// text for the user.
core::Result<std::string> test_repo_access(const Store& store, std::string_view url,
                                           std::string_view branch);

struct PreferredWarmResult {
    bool warmed = false;   // true when something was fetched
    bool skipped = false;  // true when there was nothing to fetch
    std::string message;

    static constexpr std::string_view record_name = "PreferredWarmResult";
    static constexpr auto fields = core::Fields{
        core::required("warmed", &PreferredWarmResult::warmed),
        core::required("skipped", &PreferredWarmResult::skipped),
        core::required("message", &PreferredWarmResult::message),
    };
};

// Fetches the preferred repositories when they have no clone yet, so that the store is not empty.
core::Result<PreferredWarmResult> ensure_preferred_repo_cached(const Store& store);

}  // namespace ravo::skills
