// The git repositories in which the store looks for skills. The user may edit the list, which is
// "repos.toml".
//
// Two repositories are always on it: the one that this installation recommends, and the one of
// Anthropic. When the file is invalid, reading it fails and the file stays as it is.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "skills/paths.hpp"
#include "skills/repo_address.hpp"

namespace ravo::skills {

struct SkillRepo {
    std::string id;  // also the name of its clone
    std::string owner;
    std::string repo;
    std::string branch;
    std::string clone_url;
    std::int32_t weight = 0;  // skills of repositories with more weight are listed first
    bool enabled = true;
    std::optional<std::string> last_refresh_at;  // a text from now_secs
    std::optional<std::string> last_error;       // empty after a successful refresh

    static SkillRepo from_parsed(const ParsedGitRepo& parsed, std::string_view branch,
                                 std::int32_t weight);

    std::string label() const;
    std::string address() const;
    bool is_github() const;
    bool operator==(const SkillRepo&) const = default;

    static constexpr std::string_view record_name = "SkillRepo";
    static constexpr auto fields = core::Fields{
        core::required("id", &SkillRepo::id),
        core::defaulted("owner", &SkillRepo::owner),
        core::defaulted("repo", &SkillRepo::repo),
        core::required("branch", &SkillRepo::branch),
        core::defaulted("clone_url", &SkillRepo::clone_url),
        core::defaulted("weight", &SkillRepo::weight),
        core::required("enabled", &SkillRepo::enabled),
        core::defaulted("last_refresh_at", &SkillRepo::last_refresh_at),
        core::defaulted("last_error", &SkillRepo::last_error),
    };
};

using SkillRepos = std::vector<SkillRepo>;

// Sorts by weight, the largest first, and then by label.
void sort_repos(SkillRepos& repos);

// Whether the repository is fetched without asking the user.
bool is_preferred(const SkillRepo& repo, const core::Environment& environment);

core::Result<SkillRepos> load_repos(const Store& store);
// Changes the newest list, even if another program wrote it, and returns it. When `change` returns
// an error, nothing changes. `change` must be quick.
core::Result<SkillRepos> edit_repos(const Store& store,
                                    const std::function<core::Result<void>(SkillRepos&)>& change);

core::Result<SkillRepos> add_repo(const Store& store, std::string_view url, std::string_view branch,
                                  std::int32_t weight);
core::Result<SkillRepos> update_repo(const Store& store, std::string_view id,
                                     const std::optional<std::string>& branch,
                                     std::optional<std::int32_t> weight,
                                     std::optional<bool> enabled);
// Also removes the clone of the repository. Skills that were installed from it stay.
core::Result<SkillRepos> remove_repo(const Store& store, std::string_view id);

core::Error unknown_repo(std::string_view id);

}  // namespace ravo::skills
