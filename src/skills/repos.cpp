/*
 * Keeps the list of repositories in a TOML file. Changes go through edit_repos, which takes a
 * lock, reads the newest file, adds what must be on the list, runs the caller's change and writes
 * the result. Loading needs no lock when the file is in order; if it is missing or lacks
 * something, loading hands over to edit_repos with an empty change. The preferred repositories are
 * put back on both paths, so a user can't remove them for good. An invalid file ends either path
 * with an error before anything is written.
 */
#include "skills/repos.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/log.hpp"
#include "core/toml.hpp"
#include "skills/clones.hpp"
#include "skills/git.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

// Must equal the id that from_parsed makes from "anthropics/skills". Otherwise tend would not find
// the entry and would add another one at each load.
constexpr std::string_view kAnthropicId = "anthropics-skills";
// These are lower limits: a larger weight set by the user stays. The recommended repository comes
// before the Anthropic one unless the user changes that.
constexpr std::int32_t kRecommendedWeight = 200, kAnthropicWeight = 150;

struct RepoStore {
    SkillRepos repos;

    static constexpr std::string_view record_name = "RepoStore";
    static constexpr auto fields = core::Fields{core::required("repos", &RepoStore::repos)};
};

// The parsed address is used without a check, so owner and repo must be fixed values that are
// known to parse.
SkillRepo on_github(std::string_view owner, std::string_view repo, std::string_view branch,
                    std::int32_t weight) {
    return SkillRepo::from_parsed(*parse_git_url(fmt::format("{}/{}", owner, repo)), branch,
                                  weight);
}

// On the list from the start, but only fetched when the user enables it.
SkillRepo optional_repo() {
    return on_github("ComposioHQ", "awesome-claude-skills", "master", 50);
}

bool points_at(const SkillRepo& repo, const ParsedGitRepo& address) {
    const std::string place = fmt::format("{}/{}", address.host, address.label);
    return core::contains(core::ascii_lower(repo.clone_url), core::ascii_lower(place));
}

// Returns the repository that this installation recommends. RAVO_SKILLS_REPO contains its address.
// Without this variable there is none.
std::optional<ParsedGitRepo> recommended_repo(const core::Environment& environment) {
    const auto address = environment.get("RAVO_SKILLS_REPO");
    if (!address || core::trim(*address).empty()) return std::nullopt;
    const auto parsed = parse_git_url(*address);
    if (parsed) return *parsed;
    // A bad value is logged and then treated like no value, so it doesn't keep the list from
    // loading.
    core::log::warning("RAVO_SKILLS_REPO is no address", {{"error", parsed.error().message}});
    return std::nullopt;
}

void keep_recommended(SkillRepos& repos, const ParsedGitRepo& address) {
    const SkillRepo wanted = SkillRepo::from_parsed(address, "main", kRecommendedWeight);
    const auto repo = std::ranges::find_if(
        repos, [&](const auto& repo) { return repo.id == wanted.id || points_at(repo, address); });
    if (repo == repos.end()) {
        repos.insert(repos.begin(), wanted);
        return;
    }
    // The id has no host in it, so the entry may have been found by id alone. If "team/skills" on
    // GitHub is listed and the variable names "team/skills" on another host, the entry is moved to
    // the new address and keeps its branch and its results.
    if (!points_at(*repo, address)) {
        repo->clone_url = wanted.clone_url;
        repo->owner = wanted.owner;
        repo->repo = wanted.repo;
    }
    // A weight of 50 becomes 200, and 300 stays 300.
    repo->weight = std::max(repo->weight, kRecommendedWeight);
    repo->enabled = true;
    if (core::trim(repo->branch).empty()) repo->branch = wanted.branch;
}

// Makes sure that the preferred repositories are on the list. Returns whether the list has changed.
bool tend(SkillRepos& repos, const core::Environment& environment) {
    // The comparison with this copy decides whether load_repos has to write. Running tend on its
    // own result must therefore change nothing, or each load would write the file.
    const SkillRepos before = repos;
    if (const auto recommended = recommended_repo(environment))
        keep_recommended(repos, *recommended);
    if (auto* anthropic = core::find_by_id(repos, kAnthropicId)) {
        anthropic->weight = std::max(anthropic->weight, kAnthropicWeight);
        anthropic->enabled = true;
    } else {
        // Adding an entry can move the others in memory, so the pointer to the optional repository
        // is looked up after this.
        repos.push_back(on_github("anthropics", "skills", "main", kAnthropicWeight));
    }
    // This repository is only enabled for users who have fetched it themselves.
    auto* optional = core::find_by_id(repos, optional_repo().id);
    if (optional && !optional->last_refresh_at) optional->enabled = false;
    // An unchanged list isn't sorted either, so the order in a file edited by hand stays.
    if (repos == before) return false;
    sort_repos(repos);
    return true;
}

Result<SkillRepos> read_repos(const fs::path& file) {
    const auto text = core::read_file(file);
    if (!text) return core::wrap(fmt::format("无法读取 {}", file.string()), text.error());
    auto store = core::read_toml<RepoStore>(*text);
    if (!store) return core::wrap("仓库配置格式错误", store.error());
    return std::move(store->repos);
}

// Tells a first start from a damaged file: a missing list may be created, but a list that can't be
// read or parsed must not be overwritten.
bool is_missing(const Error& error) {
    return error.is(std::errc::no_such_file_or_directory);
}

}  // namespace

SkillRepo SkillRepo::from_parsed(const ParsedGitRepo& parsed, std::string_view branch,
                                 std::int32_t weight) {
    SkillRepo repo;
    // "ComposioHQ/awesome-claude-skills" becomes "composiohq-awesome-claude-skills". The same
    // owner and repo on two hosts give the same id, so add_repo accepts just one of them.
    repo.id = core::lower(fmt::format("{}-{}", parsed.owner, parsed.repo));
    repo.owner = parsed.owner;
    repo.repo = parsed.repo;
    repo.branch = core::trim(branch);
    repo.clone_url = parsed.clone_url;
    repo.weight = weight;
    return repo;
}

std::string SkillRepo::label() const {
    // Owner and repo are optional in the file, so an entry written by hand may have nothing but an
    // address to show.
    if (owner.empty() || repo.empty()) return address();
    return fmt::format("{}/{}", owner, repo);
}

std::string SkillRepo::address() const {
    // An entry without an address is taken to be on GitHub and gets its address from owner and
    // repo.
    const auto given = core::trim(clone_url);
    return given.empty() ? fmt::format("https://{}/{}/{}", kGithubHost, owner, repo)
                         : std::string(given);
}

bool SkillRepo::is_github() const {
    return core::contains(core::ascii_lower(address()), kGithubHost);
}

void sort_repos(SkillRepos& repos) {
    // Weights of 50, 200 and 150 end up as 200, 150, 50. Entries with equal weight and label keep
    // their order.
    std::ranges::stable_sort(repos, [](const SkillRepo& a, const SkillRepo& b) {
        return a.weight != b.weight ? a.weight > b.weight : a.label() < b.label();
    });
}

bool is_preferred(const SkillRepo& repo, const core::Environment& environment) {
    if (repo.id == kAnthropicId) return true;
    const auto recommended = recommended_repo(environment);
    // Just the id of this temporary entry is needed, so its branch and weight don't matter.
    return recommended && (repo.id == SkillRepo::from_parsed(*recommended, "", 0).id ||
                           points_at(repo, *recommended));
}

Result<SkillRepos> load_repos(const Store& store) {
    auto repos = read_repos(store.paths.repos_file);
    // The list is returned at once if it was read and needs no change, or if the error is
    // something other than a missing file. In the remaining cases edit_repos reads the file again
    // under the lock, because another program may have written it since; the list changed here is
    // dropped.
    if (repos ? !tend(*repos, store.user.environment) : !is_missing(repos.error())) return repos;
    return edit_repos(store, [](SkillRepos&) -> Result<void> { return {}; });
}

Result<SkillRepos> edit_repos(const Store& store,
                              const std::function<Result<void>(SkillRepos&)>& change) {
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    const auto& file = store.paths.repos_file;
    // Held until the function returns, so that reading, changing and writing are one step for
    // other programs. `change` must not call load_repos or edit_repos, which may ask for the same
    // lock.
    const auto lock = core::FileLock::where_possible(store.paths.root / ".repos.toml.lock");
    if (!lock) return lock.error();

    auto repos = read_repos(file);
    if (!repos) {
        if (!is_missing(repos.error())) return repos;
        // A new list starts with the optional repository, and tend adds the rest. Without a
        // recommended one this gives Anthropic with 150 and then the optional one with 50, which
        // is disabled.
        repos = SkillRepos{optional_repo()};
    }
    tend(*repos, store.user.environment);
    // Returns before the write, so a refused change leaves the file as it was, without the
    // additions of tend.
    if (auto changed = change(*repos); !changed) return changed.error();
    const std::string text = core::write_toml(RepoStore{*repos});
    if (auto written = core::replace_file(file, text); !written)
        return core::wrap(fmt::format("无法写入 {}", file.string()), written.error());
    return repos;
}

Result<SkillRepos> add_repo(const Store& store, std::string_view url, std::string_view branch,
                            std::int32_t weight) {
    // Checks that don't need the list come first, so bad input is refused without taking the lock.
    const auto checked = check_branch(branch);
    if (!checked) return checked.error();
    const auto parsed = parse_git_url(url);
    if (!parsed) return parsed.error();
    const SkillRepo added = SkillRepo::from_parsed(*parsed, *checked, weight);
    if (auto id = validate_single_segment(added.id, "仓库 ID"); !id) return id.error();
    return edit_repos(store, [&](SkillRepos& repos) -> Result<void> {
        if (core::find_by_id(repos, added.id))
            return Error{fmt::format("仓库已存在：{}", added.label())};
        repos.push_back(added);
        sort_repos(repos);
        return {};
    });
}

Result<SkillRepos> update_repo(const Store& store, std::string_view id,
                               const std::optional<std::string>& branch,
                               std::optional<std::int32_t> weight, std::optional<bool> enabled) {
    return edit_repos(store, [&](SkillRepos& repos) -> Result<void> {
        auto* repo = core::find_by_id(repos, id);
        if (!repo) return unknown_repo(id);
        // A blank branch means "keep the old one", just like no branch.
        if (branch && !core::trim(*branch).empty()) {
            auto checked = check_branch(*branch);
            if (!checked) return checked.error();
            repo->branch = std::move(*checked);
        }
        if (weight) repo->weight = *weight;
        if (enabled) repo->enabled = *enabled;
        // Sorting moves the entries, so `repo` may point at another one afterwards and must not be
        // used.
        sort_repos(repos);
        return {};
    });
}

Result<SkillRepos> remove_repo(const Store& store, std::string_view id) {
    // The id later names the folder to delete, so it is checked before the list is touched.
    if (auto checked = validate_single_segment(id, "仓库 ID"); !checked) return checked.error();
    auto repos = edit_repos(store, [&](SkillRepos& repos) -> Result<void> {
        // An unknown id is no error here: the clone is still removed, which clears one left
        // without an entry. If the entry is a preferred one, tend adds it again at the next load.
        core::remove_by_id(repos, id);
        return {};
    });
    if (!repos) return repos;
    // The list must be written first. A refresh that is running looks for the id before it swaps
    // its clone in, and would put the folder back if the entry were still there.
    if (auto removed = remove_clone(store.paths, id); !removed) return removed.error();
    return repos;
}

Error unknown_repo(std::string_view id) {
    return Error{fmt::format("未找到仓库：{}", id)};
}

}  // namespace ravo::skills
