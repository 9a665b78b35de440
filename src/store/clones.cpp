#include "store/clones.hpp"

#include <fmt/format.h>

#include "store/folders.hpp"

namespace ravo::store {

namespace fs = std::filesystem;
using core::Result;

fs::path clone_dir(const StorePaths& paths, std::string_view name) {
    return paths.cache_dir / name;
}

std::optional<core::FileLock> lock_clone(const StorePaths& paths, std::string_view name,
                                         CloneUse use) {
    const auto* what = use == CloneUse::Git ? "git" : "files";
    auto lock = core::FileLock::acquire(paths.cache_dir / fmt::format(".{}.{}.lock", name, what));
    if (!lock) return std::nullopt;
    return std::move(*lock);
}

fs::path new_clone_dir(const StorePaths& paths, std::string_view name) {
    return paths.cache_dir / fmt::format(".{}.new", name);
}

Result<platform::Finished> clone_repo_fresh(const Store& store, const std::string& address,
                                            const std::string& branch, const fs::path& folder) {
    if (auto removed = remove_dir_if_exists(folder); !removed) return removed.error();
    auto finished = run_git(store,
                            {"-c", "credential.helper=", "clone", "--depth", "1", "--single-branch",
                             "--branch", branch, "--", address, folder},
                            kCloneLimit);
    if (!finished) return core::wrap("无法执行 git clone", finished.error());
    if (!finished->succeeded()) (void)remove_dir_if_exists(folder);
    return finished;
}

Result<void> remove_clone(const StorePaths& paths, std::string_view name) {
    const auto lock = lock_clone(paths, name, CloneUse::Files);
    return remove_dir_if_exists(clone_dir(paths, name));
}

}  // namespace ravo::store
