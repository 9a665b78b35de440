#include "skills/git_install.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "core/log.hpp"
#include "core/text.hpp"
#include "skills/clones.hpp"
#include "skills/folders.hpp"
#include "skills/keeping.hpp"
#include "skills/records.hpp"
#include "skills/repo_sync.hpp"
#include "skills/settings.hpp"
#include "skills/skill_meta.hpp"
#include "skills/skill_search.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

constexpr std::size_t kMostSkills = 60;
constexpr std::string_view kAction = "install_from_git_url";

std::string sanitised(std::string_view text) {
    std::string out;
    while (!text.empty()) {
        const auto character = core::first_characters(text, 1);
        text.remove_prefix(character.size());
        const bool kept =
            character.size() == 1 &&
            (std::isalnum(static_cast<unsigned char>(character[0])) || character == "_");
        out += kept ? character[0] : '-';
    }
    return out;
}

Result<void> check_address(const ParsedGitRepo& address) {
    constexpr std::array<std::string_view, 6> kHosts = {
        "github.com", "www.github.com", "gitee.com", "gitlab.com", "bitbucket.org", "gitcode.com"};
    if (std::ranges::find(kHosts, core::ascii_lower(address.host)) == kHosts.end())
        return Error{fmt::format(
            "仅支持 GitHub / Gitee / GitLab / Bitbucket / GitCode 地址，当前为 {}", address.host)};
    for (const auto& name : {address.owner, address.repo}) {
        const bool plain = std::ranges::all_of(name, [](char c) {
            return std::isalnum(static_cast<unsigned char>(c)) || c == '.' || c == '_' || c == '-';
        });
        if (!plain || name.empty() || name == "." || name == "..")
            return Error{fmt::format("仓库地址含非法字符：{}", address.label)};
    }
    return {};
}

Result<std::string> clone_with_branch_fallback(const Store& store, const ParsedGitRepo& address,
                                               const std::vector<std::string>& branches,
                                               const fs::path& folder) {
    const auto settings = load_settings(store);
    if (!settings) return settings.error();
    const std::string url =
        resolve_clone_url(SkillRepo::from_parsed(address, "", 0), settings->github_proxy_prefix);
    const auto started = store.clock.steady();
    std::string last_complaint;
    for (const auto& branch : branches) {
        const auto cloned = clone_repo_fresh(store, url, branch, folder);
        if (!cloned) return cloned.error();
        if (cloned->succeeded()) {
            core::log::info("shallow clone succeeded",
                            {{"action", "shallow_clone"},
                             {"source", address.label},
                             {"branch", branch},
                             {"elapsed_ms", elapsed_ms(store.clock, started)}});
            return branch;
        }
        last_complaint = complaint(*cloned);
        core::log::warning("shallow clone failed, trying next branch", {{"action", "shallow_clone"},
                                                                        {"source", address.label},
                                                                        {"branch", branch},
                                                                        {"error", last_complaint}});
    }
    if (last_complaint.empty()) last_complaint = "请检查地址、网络或 GitHub 代理设置";
    return Error{
        fmt::format("克隆失败（已尝试 {}）：{}", core::join(branches, " / "), last_complaint)};
}

// Returns "skills--pdf" for the folder "skills/pdf".
std::string folder_part(const std::string& relative_path) {
    std::vector<std::string> pieces;
    for (const auto piece : core::split(relative_path, '/')) {
        const auto name = core::trim(piece);
        if (name.find_first_not_of('.') != name.npos) pieces.emplace_back(name);
    }
    return pieces.empty() ? "root" : sanitised(core::join(pieces, "--"));
}

using Records = std::map<std::string, StagedSkillRecord>;

// Moves complete folders into the library and adds them to its list.
Result<void> take_in(const Store& store, const fs::path& stage, const Records& records) {
    const StagedMeta before = load_staged_meta(store.paths);
    StagedMeta staged = before;
    for (const auto& [id, record] : records) staged.skills.insert_or_assign(id, record);
    auto done = save_staged_meta(store.paths, staged);
    for (const auto& [id, record] : records) {
        if (!done) break;
        done = swap_in(stage / id, store.paths.staged_skill_dir(id), place_to_keep(store, id));
        if (done) note_installed(store, id);
    }
    if (!done) (void)save_staged_meta(store.paths, before);
    return done;
}

Result<void> install_found(const Store& store, const std::vector<FoundSkill>& found,
                           const fs::path& clone, const ParsedGitRepo& address,
                           GitSkillInstallResult& result) {
    const auto lock = lock_library(store.paths);
    if (!lock) return lock.error();
    const fs::path stage = store.paths.skills_dir / ".ravo-import";
    const CloneBorder border(clone);
    Records records;
    auto done = remove_dir_if_exists(stage);
    for (const auto& [folder, path] : found) {
        if (!done) break;
        const std::string id = fmt::format("git__{}-{}__{}", sanitised(address.owner),
                                           sanitised(address.repo), folder_part(path));
        const auto meta = parse_skill_meta(folder / "SKILL.md");
        const std::string own_name = core::to_utf8(folder.filename().string());
        std::string name = meta ? meta->name : own_name;
        // The folder of the clone has a temporary name, which must not become the skill's name.
        if (path.empty() && name == own_name) name = address.repo;

        // When two folders give the same id, the second one is used.
        done = remove_dir_if_exists(stage / id);
        if (done) done = copy_dir_all(folder, stage / id, &border);
        records.insert_or_assign(
            id, StagedSkillRecord{name, "git-import", path, now_secs(store.clock)});
        result.skill_ids.push_back(id);
        result.installed.push_back(std::move(name));
    }
    if (done) done = take_in(store, stage, records);
    (void)remove_dir_if_exists(stage);
    return done;
}

}  // namespace

Result<GitSkillInstallResult> install_from_git_url(const Store& store, std::string_view url,
                                                   const std::optional<std::string>& branch) {
    const auto address = parse_git_url(url);
    if (!address) return address.error();
    if (auto checked = check_address(*address); !checked) return checked.error();
    std::vector<std::string> branches{"main", "master"};
    if (branch && !core::trim(*branch).empty()) {
        const auto checked = check_branch(*branch);
        if (!checked) return checked.error();
        branches = {*checked};
    }
    if (!git_available(store)) return no_git();

    const std::string& label = address->label;
    const auto started = store.clock.steady();
    const auto elapsed = [&] { return elapsed_ms(store.clock, started); };
    core::log::info("git skill install started",
                    {{"action", kAction},
                     {"source", label},
                     {"branch", branches.size() == 1 ? branches.front() : "default"}});
    if (auto made = store.paths.ensure_dirs(); !made) return made.error();
    const std::string name =
        fmt::format("ravo-import-{}-{}", sanitised(address->owner), sanitised(address->repo));
    const auto lock = lock_clone_for_git(store, name);
    if (!lock) return lock.error();
    const fs::path clone = clone_dir(store.paths, name);
    struct Removed {
        const fs::path& folder;
        ~Removed() { (void)remove_dir_if_exists(folder); }
    } const removed{clone};

    const auto cloned = clone_with_branch_fallback(store, *address, branches, clone);
    if (!cloned) {
        core::log::warning("git skill install failed at clone", {{"action", kAction},
                                                                 {"source", label},
                                                                 {"error", cloned.error().chain()},
                                                                 {"elapsed_ms", elapsed()}});
        return cloned.error();
    }
    const auto found = find_skills(clone, {.whole_clone = true, .hidden = false, .deepest = 5});
    const std::size_t count = found.size();
    if (count == 0 || count > kMostSkills) {
        core::log::warning("git skill install aborted",
                           {{"action", kAction},
                            {"source", label},
                            {"reason", count == 0 ? "no skill dirs" : "too many skills"},
                            {"count", count},
                            {"elapsed_ms", elapsed()}});
        if (count == 0)
            return Error{
                fmt::format("仓库里没有找到 SKILL.md：{}。技能包必须包含 SKILL.md", label)};
        return Error{
            fmt::format("仓库含 {} 个技能，超过单次上限 {}，请先精简或改用「添加仓库」分批安装",
                        count, kMostSkills)};
    }

    GitSkillInstallResult result;
    result.source = label;
    result.branch = *cloned;
    if (auto done = install_found(store, found, clone, *address, result); !done) {
        core::log::warning("git skill install failed at staging, rolled back",
                           {{"action", kAction},
                            {"source", label},
                            {"error", done.error().chain()},
                            {"elapsed_ms", elapsed()}});
        if (done.error().is(std::errc::file_too_large)) return done.error();
        return core::wrap("安装失败，已回滚到安装前状态", done.error());
    }
    core::log::info("git skill install succeeded",
                    {{"action", kAction},
                     {"source", label},
                     {"branch", result.branch},
                     {"installed_count", count},
                     {"skill_ids", core::join(result.skill_ids, ",")},
                     {"elapsed_ms", elapsed()}});
    result.note = fmt::format(
        "已从 {} 安装 {} 个技能到「技能 → 本地技能」。"
        "请在该页勾选技能并挂载到目标 Agent；触发词与优化建议会一并展示。",
        label, count);
    return result;
}

}  // namespace ravo::skills
