// Reads addresses of git repositories as users write them: a web address, git@host:owner/repo, or
// owner/repo for GitHub.
#pragma once

#include <string>
#include <string_view>

#include "core/record.hpp"

namespace ravo::skills {

constexpr std::string_view kGithubHost = "github.com";

struct ParsedGitRepo {
    std::string clone_url;  // always starts with https
    std::string host;
    std::string owner;
    std::string repo;
    bool is_github = false;
    std::string label;  // "owner/repo"

    static constexpr std::string_view record_name = "ParsedGitRepo";
    static constexpr auto fields = core::Fields{
        core::required("clone_url", &ParsedGitRepo::clone_url),
        core::required("host", &ParsedGitRepo::host),
        core::required("owner", &ParsedGitRepo::owner),
        core::required("repo", &ParsedGitRepo::repo),
        core::required("is_github", &ParsedGitRepo::is_github),
        core::required("label", &ParsedGitRepo::label),
    };
};

core::Result<ParsedGitRepo> parse_git_url(std::string_view text);

}  // namespace ravo::skills
