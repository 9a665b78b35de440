#include "skills/paths.hpp"

#include <fmt/format.h>

#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::skills {

namespace fs = std::filesystem;

StorePaths::StorePaths(const fs::path& config_dir)
    : root(config_dir / "store"),
      skills_dir(root / "skills"),
      cache_dir(root / "cache"),
      replaced_dir(root / "replaced"),
      repos_file(root / "repos.toml"),
      settings_file(root / "settings.toml"),
      staged_file(root / "staged.json"),
      mounted_file(root / "mounted.json") {}

core::Result<void> StorePaths::ensure_dirs() const {
    if (auto made = core::make_directories(skills_dir); !made) return made;
    return core::make_directories(cache_dir);
}

Lock lock_library(const StorePaths& paths) {
    return core::FileLock::where_possible(paths.root / ".library.lock");
}

core::Result<std::string> validate_single_segment(std::string_view name, std::string_view label) {
    const bool only_dots = name.find_first_not_of('.') == name.npos;  // also true for an empty name
    if (only_dots || core::trim(name) != name || name.find_first_of("/:\\\t") != name.npos ||
        core::printable(name) != name)
        return core::Error{fmt::format("非法{}：{}", label, core::quoted(name))};
    return std::string(name);
}

core::Result<fs::path> claude_plugins_dir(const takeover::User& user) {
    fs::path home = user.home;
    if (home.empty()) home = user.environment.get("USERPROFILE").value_or("");
    if (home.empty()) return core::Error{"无法解析用户主目录"};
    return home / ".claude" / "plugins";
}

std::string now_secs(const core::Clock& clock) {
    const auto now = std::chrono::floor<std::chrono::seconds>(clock.utc()).time_since_epoch();
    return std::to_string(std::max<std::int64_t>(now.count(), 0));
}

std::int64_t elapsed_ms(const core::Clock& clock, core::SteadyTime since) {
    return std::chrono::floor<std::chrono::milliseconds>(clock.steady() - since).count();
}

}  // namespace ravo::skills
