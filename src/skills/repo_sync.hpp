// Brings the clones of skill repositories up to date.
//
// A clone serves until its successor is complete, so nothing is lost without a network. How a
// refresh went is kept with the repository. These operations wait for git, for minutes at worst.
#pragma once

#include <string>
#include <string_view>

#include "skills/repos.hpp"

namespace ravo::skills {

// Where a repository is fetched from: GitHub through the user's mirror.
std::string resolve_clone_url(const SkillRepo& repo, std::string_view proxy_prefix);

// Notes success in `repo`. A failure is for the caller to keep.
core::Result<void> refresh_repo(const Store& store, SkillRepo& repo);

core::Result<SkillRepo> refresh_repo_by_id(const Store& store, std::string_view id);
// The enabled ones. Answers the whole list, with what went wrong.
core::Result<SkillRepos> refresh_all_repos(const Store& store);

// Whether a repository that is not in the list yet has this branch. Answers what to tell the user.
core::Result<std::string> test_repo_access(const Store& store, std::string_view url,
                                           std::string_view branch);

struct PreferredWarmResult {
    bool warmed = false;   // something was fetched
    bool skipped = false;  // there was nothing to fetch
    std::string message;

    static constexpr std::string_view record_name = "PreferredWarmResult";
    static constexpr auto fields = core::Fields{
        core::required("warmed", &PreferredWarmResult::warmed),
        core::required("skipped", &PreferredWarmResult::skipped),
        core::required("message", &PreferredWarmResult::message),
    };
};

// Fetches preferred repositories that were never fetched, so that the store has something to show.
core::Result<PreferredWarmResult> ensure_preferred_repo_cached(const Store& store);

}  // namespace ravo::skills
