/*
 * Turns an address as a user typed it into host, owner and repo, and builds an https clone address
 * from them. The text is trimmed, goes to the SSH or the web splitter, and the pieces that come
 * back pass the same checks in both cases. Until the result copies them, the pieces are views, so
 * the caller's text must live until the end of the call.
 */
#include "skills/repo_address.hpp"

#include <fmt/format.h>

#include "core/text.hpp"

namespace ravo::skills {
namespace {

using core::Error, core::Result;

struct Pieces {
    std::string_view host, owner, repo;
};

std::string_view without_slashes(std::string_view text) {
    while (text.starts_with('/')) text.remove_prefix(1);
    return core::trim_end(text, '/');
}

Error with_example() {
    return Error{"无法解析，请填写完整地址，例如 https://github.com/anthropics/skills"};
}

Result<Pieces> split_ssh(std::string_view text) {
    const auto colon = text.find(':');
    if (colon == text.npos) return Error{"SSH 地址格式应为 git@host:owner/repo"};
    // Outer slashes don't count: "git@host:/owner/repo/" gives the same pieces as
    // "git@host:owner/repo".
    const auto path = without_slashes(text.substr(colon + 1));
    if (path.empty()) return Error{"无法解析 owner"};
    const auto slash = path.find('/');
    if (slash == path.npos) return Error{"无法解析 repo"};
    const auto repo = path.substr(slash + 1);
    if (repo.starts_with('/')) return Error{"无法解析 repo"};
    if (core::contains(repo, "/")) return Error{"地址路径过深，请使用 host/owner/repo"};
    return Pieces{text.substr(0, colon), path.substr(0, slash), repo};
}

Result<Pieces> split_web(std::string_view text) {
    for (const std::string_view scheme : {"https://", "http://"}) {
        if (!text.starts_with(scheme)) continue;
        text.remove_prefix(scheme.size());
        break;
    }
    text = without_slashes(text);
    if (text.empty()) return Error{"无法解析地址"};
    const auto parts = core::split(text, '/');
    if (parts.size() > 3) return Error{"地址路径过深，请使用 https://host/owner/repo"};
    // A single part such as "skills" names no owner, and "host//repo" has an empty one.
    if (parts.size() == 1 || (parts.size() == 3 && parts[1].empty())) return with_example();
    // Without a host the address means GitHub: "anthropics/skills" gets the host "github.com".
    if (parts.size() == 2) return Pieces{kGithubHost, parts[0], parts[1]};
    return Pieces{parts[0], parts[1], parts[2]};
}

}  // namespace

Result<ParsedGitRepo> parse_git_url(std::string_view text) {
    constexpr std::string_view kSsh = "git@", kSuffix = ".git";
    text = core::trim(text);
    if (text.empty()) return Error{"git 地址不能为空"};
    const auto pieces =
        text.starts_with(kSsh) ? split_ssh(text.substr(kSsh.size())) : split_web(text);
    if (!pieces) return pieces.error();
    auto [host, owner, repo] = *pieces;
    // This must come before the check for empty pieces: a repo of just ".git" becomes empty here
    // and is refused below.
    if (repo.ends_with(kSuffix)) repo.remove_suffix(kSuffix.size());
    repo = core::trim(repo);
    // The text before "@" may be a password, and addresses are stored and shown.
    if (core::contains(host, "@") || core::contains(owner, "@")) return with_example();
    // The owner can't be empty here, because the splitters remove leading slashes and the web one
    // refuses an empty middle part.
    if (host.empty() || repo.empty()) return Error{"owner / repo / host 不能为空"};
    if (core::contains(owner, " ") || core::contains(repo, " ")) return Error{"地址含非法空格"};

    ParsedGitRepo parsed;
    parsed.host = host;
    parsed.owner = owner;
    parsed.repo = repo;
    parsed.label = fmt::format("{}/{}", owner, repo);
    parsed.clone_url = fmt::format("https://{}/{}", host, parsed.label);
    parsed.is_github = core::equal_ignoring_case(host, kGithubHost) ||
                       core::equal_ignoring_case(host, fmt::format("www.{}", kGithubHost));
    return parsed;
}

}  // namespace ravo::skills
