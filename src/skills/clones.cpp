#include "skills/clones.hpp"

#include <fmt/format.h>

#include "skills/folders.hpp"

namespace ravo::skills {

namespace fs = std::filesystem;
using core::Result;

fs::path clone_dir(const StorePaths& paths, std::string_view name) {
    return paths.cache_dir / name;
}

Lock lock_clone_files(const StorePaths& paths, std::string_view name) {
    return core::FileLock::where_possible(paths.cache_dir / fmt::format(".{}.files.lock", name));
}

Lock lock_clone_for_git(const Store& store, std::string_view name) {
    constexpr std::chrono::milliseconds kStep{500};
    const fs::path file = store.paths.cache_dir / fmt::format(".{}.git.lock", name);
    std::chrono::milliseconds left = kCloneLimit;
    for (;; left -= kStep) {
        auto lock = core::FileLock::where_possible(file, kStep);
        if (lock || !lock.error().is(std::errc::timed_out) || left <= kStep ||
            (store.stop && store.stop()))
            return lock;
    }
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
    const auto lock = lock_clone_files(paths, name);
    if (!lock) return lock.error();
    return remove_dir_if_exists(clone_dir(paths, name));
}

}  // namespace ravo::skills
