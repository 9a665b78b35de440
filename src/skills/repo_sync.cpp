/*
 * Updates local clones with git and records the outcome in the stored list. A refresh first tries
 * fetch and reset in the clone that is there; if git reports a failure, it makes a new clone in a
 * temporary folder and swaps it in. One lock covers the whole git work on a repository, and a
 * second one is taken just for changing the clone's files. Because the list can change while git
 * runs, it is read again before the swap and when the result is stored. Two further functions use
 * git to test an address before it is added and to fetch preferred repositories that have no
 * clone.
 */
#include "skills/repo_sync.hpp"

#include <fmt/format.h>

#include "core/by_id.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "skills/clones.hpp"
#include "skills/folders.hpp"
#include "skills/settings.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

std::string place(const std::string& label, const std::string& branch) {
    return fmt::format("{} ({})", label, branch);
}

// Returns false when a new clone is needed, because git can't use this one or can't reach the
// repository.
Result<bool> update_clone(const Store& store, const std::string& id, const std::string& address,
                          const std::string& branch) {
    // With --git-dir, git looks for no other repository when this one is damaged.
    const std::vector<std::string> here{"-C", clone_dir(store.paths, id), "--git-dir=.git"};
    // Puts the shared arguments first. Git applies -C before it looks at --git-dir, so the
    // relative ".git" means the one inside the clone.
    const auto git = [&](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), here.begin(), here.end());
        return run_git(store, std::move(arguments), kCloneLimit);
    };
    // The address is given directly instead of a remote's name, so an entry whose address was
    // edited is fetched from the new place. The empty credential.helper turns off configured
    // helpers, and "--" keeps the address and the branch from being read as options.
    const auto fetched =
        git({"-c", "credential.helper=", "fetch", "--depth", "1", "--", address, branch});
    if (!fetched) return core::wrap("无法执行 git fetch", fetched.error());
    if (!fetched->succeeded()) return false;
    // Taken after the fetch, so the files are not locked during the slow transfer. The reset is
    // the step that changes the working files.
    const auto lock = lock_clone_files(store.paths, id);
    if (!lock) return lock.error();
    const auto reset = git({"reset", "--hard", "FETCH_HEAD"});
    if (!reset) return core::wrap("无法执行 git reset", reset.error());
    return reset->succeeded();
}

Result<void> put_in_place(const Store& store, const std::string& id, const fs::path& made) {
    const auto lock = lock_clone_files(store.paths, id);
    if (!lock) return lock.error();
    // A list that can't be read doesn't stop the swap. It stops when the list was read and lacks
    // the id.
    const auto repos = load_repos(store);
    // The user may have removed the repository from the list in the meantime, which also removes
    // its clone.
    if (repos && !core::find_by_id(*repos, id)) return unknown_repo(id);
    return swap_in(made, clone_dir(store.paths, id));
}

Result<void> replace_clone(const Store& store, const SkillRepo& repo, const std::string& address,
                           const std::string& branch) {
    // Log the start, because a clone can take minutes and nothing else shows it.
    core::log::info("skill repository clone started", {{"repo", repo.label()}, {"branch", branch}});
    // For the id "o-r" this is ".o-r.new" in the cache folder, so git doesn't touch the clone in
    // use.
    const fs::path made = store.paths.cache_dir / fmt::format(".{}.new", repo.id);
    const auto cloned = clone_repo_fresh(store, address, branch, made);
    if (!cloned) return cloned.error();
    if (!cloned->succeeded())
        return Error{"git 同步失败：" + place(repo.label(), branch) + because(*cloned)};

    // The temporary folder is removed whether or not the swap worked. An error from that removal
    // is dropped, so that the caller gets the result of the swap.
    const auto done = put_in_place(store, repo.id, made);
    (void)remove_dir_if_exists(made);
    return done;
}

// Records a success in `repo`. After a failure, the caller must record the error.
Result<void> refresh_repo(const Store& store, SkillRepo& repo) {
    if (!git_available(store)) return no_git();
    // The id becomes a part of paths, so values such as ".." or an empty text must be refused
    // before the first path is made from it.
    if (auto id = validate_single_segment(repo.id, "仓库 ID"); !id) return id.error();
    const auto branch = check_branch(repo.branch);
    if (!branch) return branch.error();
    if (auto made = store.paths.ensure_dirs(); !made) return made;
    const auto settings = load_settings(store);
    if (!settings) return settings.error();
    const std::string address = resolve_clone_url(repo, settings->github_proxy_prefix);

    // Held until the function returns, so that the update and a new clone after it form one step
    // for other programs.
    const auto lock = lock_clone_for_git(store, repo.id);
    if (!lock) return lock.error();
    const auto updated = update_clone(store, repo.id, address, *branch);
    if (!updated) return updated.error();
    if (!*updated)
        if (auto replaced = replace_clone(store, repo, address, *branch); !replaced)
            return replaced;
    repo.last_error.reset();
    repo.last_refresh_at = now_secs(store.clock);
    return {};
}

// Refreshes a repository and stores the result. The list may have changed since `repo` was read.
Result<void> refresh_and_record(const Store& store, SkillRepo& repo) {
    // The stop is checked before the result, so even a refresh that has just succeeded isn't
    // recorded after a stop.
    const auto refreshed = refresh_repo(store, repo);
    // This is no error of the repository, so it isn't recorded there.
    if (store.stop && store.stop()) return Error{"已停止"};
    if (!refreshed) {
        core::log::warning("skill repository refresh failed",
                           {{"repo", repo.label()}, {"error", refreshed.error().chain()}});
        repo.last_error = refreshed.error().message;
    }
    // Copies just the two result fields into the entry found by id in the newest list. A weight or
    // branch edited during the refresh is kept, and a repository removed meanwhile doesn't come
    // back.
    const auto saved = edit_repos(store, [&](SkillRepos& repos) -> Result<void> {
        if (auto* listed = core::find_by_id(repos, repo.id)) {
            listed->last_refresh_at = repo.last_refresh_at;
            listed->last_error = repo.last_error;
        }
        return {};
    });
    // When saving fails too, its error hides that of the refresh, which is already in the log.
    if (!saved) return saved.error();
    return refreshed;
}

}  // namespace

std::string resolve_clone_url(const SkillRepo& repo, std::string_view proxy_prefix) {
    return repo.is_github() ? apply_github_proxy(proxy_prefix, repo.address()) : repo.address();
}

// The returned entry is the one read at the start with the new results in it. Edits that others
// made during the refresh are in the file but not in this entry.
Result<SkillRepo> refresh_repo_by_id(const Store& store, std::string_view id) {
    auto repos = load_repos(store);
    if (!repos) return repos.error();
    auto* repo = core::find_by_id(*repos, id);
    if (!repo) return unknown_repo(id);
    if (auto refreshed = refresh_and_record(store, *repo); !refreshed) return refreshed.error();
    return std::move(*repo);
}

Result<SkillRepos> refresh_all_repos(const Store& store) {
    auto repos = load_repos(store);
    if (!repos) return repos;
    sort_repos(*repos);
    // A failure doesn't end the loop. Its error can be dropped here because refresh_and_record has
    // stored it in the entry.
    for (auto& repo : *repos)
        if (repo.enabled) (void)refresh_and_record(store, repo);
    // Read again, because the first list is as old as the whole run, and other programs may have
    // changed the file since.
    repos = load_repos(store);
    if (repos) sort_repos(*repos);
    return repos;
}

Result<std::string> test_repo_access(const Store& store, std::string_view url,
                                     std::string_view branch) {
    if (!git_available(store)) return no_git();
    const auto parsed = parse_git_url(url);
    if (!parsed) return parsed.error();
    const auto checked = check_branch(branch);
    if (!checked) return checked.error();
    const auto finished = run_git(
        store,
        {"-c", "credential.helper=", "ls-remote", "--heads", "--", parsed->clone_url, *checked},
        kTestLimit);
    if (!finished) return core::wrap("无法执行 git ls-remote", finished.error());
    if (!finished->succeeded())
        return Error{"无法访问 " + place(parsed->label, *checked) + because(*finished)};
    // Without a matching branch, git ls-remote still ends with success and prints nothing, so the
    // exit code alone can't tell a missing branch.
    if (core::trim(finished->output).empty())
        return Error{fmt::format("仓库可访问，但未找到分支 {}（请确认分支名）", *checked)};
    return fmt::format("解析成功：{} · {} · 分支 {} 可访问", parsed->host, parsed->label, *checked);
}

Result<PreferredWarmResult> ensure_preferred_repo_cached(const Store& store) {
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    const auto repos = load_repos(store);
    if (!repos) return repos.error();
    PreferredWarmResult result;
    std::vector<std::string> notes;
    bool any = false;
    // A copy, because refresh_and_record writes its results into the entry it gets and this list
    // is const.
    for (SkillRepo repo : *repos) {
        if (!is_preferred(repo, store.user.environment)) continue;
        any = true;
        std::error_code error;
        // With the error code, a folder that can't be examined counts as missing instead of
        // throwing.
        if (fs::is_directory(clone_dir(store.paths, repo.id) / ".git", error)) continue;
        if (refresh_and_record(store, repo)) {
            result.warmed = true;
            notes.push_back("已拉取 " + repo.label());
        } else {
            notes.push_back(repo.label() + " 拉取失败" +
                            (repo.is_github() ? "（可配 GitHub 代理后重试）" : ""));
        }
    }
    // A failed fetch also leaves a note. If one preferred repository is fetched and another fails,
    // `warmed` is true, `skipped` is false and the message joins both notes. If there is no
    // preferred repository, `skipped` is true as well, and the message tells the two cases apart.
    result.skipped = notes.empty();
    result.message = !any            ? "未找到推荐技能仓库"
                     : notes.empty() ? "推荐技能库已就绪"
                                     : core::join(notes, "；");
    return result;
}

}  // namespace ravo::skills
