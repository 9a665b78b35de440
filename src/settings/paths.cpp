#include "settings/paths.hpp"

#include <fmt/format.h>
#include <pwd.h>
#include <unistd.h>

#include "core/files.hpp"
#include "core/text.hpp"

namespace ravo::settings {
namespace {

namespace fs = std::filesystem;

// Reads the path from a line like XDG_DOCUMENTS_DIR="$HOME/Documents" in user-dirs.dirs. The home
// folder itself means that there is no such folder.
std::optional<fs::path> documents_setting(std::string_view settings, const fs::path& home) {
    constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=\"";
    constexpr std::string_view kHome = "$HOME/";
    for (std::string_view line : core::split(settings, '\n')) {
        line = core::trim(line);
        if (!line.starts_with(kKey)) continue;
        line.remove_prefix(kKey.size());
        const std::string_view value = core::trim_end(line.substr(0, line.find('"')), '/');
        if (value.starts_with(kHome)) return home / value.substr(kHome.size());
        if (value.starts_with('/') && value != home.native()) return value;
    }
    return std::nullopt;
}

core::Error cannot_create(const fs::path& directory, const core::Error& cause) {
    return core::wrap(fmt::format("无法创建 {}", directory.string()), cause);
}

// Returns whether iCloud copies the Documents folder to other machines.
bool is_synchronised(const UserFolders& user) {
    const fs::path cloud = *user.home / "Library/Mobile Documents/com~apple~CloudDocs/Documents";
    std::error_code error;
    if (!user.documents || !fs::is_directory(cloud, error)) return false;
    const fs::path documents = fs::canonical(*user.documents, error);
    if (error) return false;
    const fs::path target = fs::canonical(cloud, error);
    return !error && documents == target;
}

// Copies a folder with everything in it. Links stay links. When a file can't be copied, it stops
// and leaves the incomplete copy.
core::Result<void> copy_dir_recursive(const fs::path& from, const fs::path& to) {
    if (auto made = core::make_directories(to); !made) return made;
    std::error_code error;
    for (fs::directory_iterator entry(from, error), end; !error && entry != end;
         entry.increment(error)) {
        const fs::path target = to / entry->path().filename();
        const auto type = entry->symlink_status(error).type();
        if (error) break;
        if (type == fs::file_type::directory) {
            if (auto copied = copy_dir_recursive(entry->path(), target); !copied) return copied;
        } else if (type == fs::file_type::symlink) {
            fs::copy_symlink(entry->path(), target, error);
        } else if (type == fs::file_type::regular) {
            fs::copy_file(entry->path(), target, error);
        }
        // Sockets and pipes are left out. They have no content, and their programs create them
        // again.
        if (error) break;
    }
    if (error) return core::system_error(error.value());
    return {};
}

// Moves a folder to another file system. The copy is made beside the new place first, so that the
// new place is never incomplete.
core::Result<void> copy_into_place(const fs::path& from, const fs::path& to) {
    const fs::path partial = to.string() + ".partial";
    std::error_code error;
    fs::remove_all(partial, error);  // a killed program may have left it
    auto copied = copy_dir_recursive(from, partial);
    if (copied) {
        fs::rename(partial, to, error);
        if (error) copied = core::system_error(error.value());
    }
    if (!copied) {
        fs::remove_all(partial, error);
        return copied;
    }
    fs::remove_all(from, error);
    return {};
}

core::Result<void> migrate_legacy_config_dir(const fs::path& from, const fs::path& to) {
    const fs::path parent = to.parent_path();
    if (auto made = core::make_directories(parent); !made)
        return cannot_create(parent, made.error());
    const auto lock = core::FileLock::acquire(parent / ".ravo-migration.lock");
    if (!lock) return cannot_create(parent, lock.error());
    std::error_code error;
    if (core::is_entry(to)) return {};  // another program has already moved it

    fs::rename(from, to, error);
    if (error)
        if (auto copied = copy_into_place(from, to); !copied)
            return core::wrap(fmt::format("无法从 {} 迁到 {}（rename 失败：{}）", from.string(),
                                          to.string(), error.message()),
                              copied.error());
    // Leaves a link for programs that still use the old place. It does no harm if this fails.
    if (!core::is_entry(from)) fs::create_directory_symlink(to, from, error);
    return {};
}

}  // namespace

UserFolders UserFolders::find(const core::Environment& environment) {
    UserFolders user;
    if (const auto home = environment.get("HOME"); home && !home->empty())
        user.home = *home;
    else if (const passwd* account = ::getpwuid(::getuid()); account && account->pw_dir)
        user.home = account->pw_dir;
    if (!user.home) return user;
#ifdef __APPLE__
    user.documents = *user.home / "Documents";
#else
    const auto config_home = environment.get("XDG_CONFIG_HOME");
    const fs::path settings = config_home && config_home->starts_with('/') ? fs::path(*config_home)
                                                                           : *user.home / ".config";
    if (const auto text = core::read_file(settings / "user-dirs.dirs"))
        user.documents = documents_setting(*text, *user.home);
#endif
    return user;
}

fs::path standard_config_dir(const fs::path& home) {
    return home / "Library/Application Support/ravo";
}

core::Result<AppPaths> resolve_paths(const core::Environment& environment,
                                     const UserFolders& user) {
    if (const auto chosen = environment.get("RAVO_CONFIG_DIR"); chosen && core::is_utf8(*chosen))
        return AppPaths(*chosen);
    if (!user.home) return core::Error{"无法解析用户目录"};

    const fs::path standard = standard_config_dir(*user.home);
    const fs::path legacy = user.documents.value_or(*user.home) / ".ravo";
    std::error_code error;
    if (core::is_entry(standard) || !fs::exists(legacy, error)) return AppPaths(standard);
    // A link means that the files are not in the synchronised folder any more.
    if (fs::is_symlink(legacy, error) || !is_synchronised(user)) return AppPaths(legacy);
    if (auto moved = migrate_legacy_config_dir(legacy, standard); !moved) return moved.error();
    return AppPaths(standard);
}

core::Result<AppPaths> ensure_paths(const core::Environment& environment, const UserFolders& user) {
    auto paths = resolve_paths(environment, user);
    if (!paths) return paths;
    if (auto made = core::make_directories(paths->config_dir); !made)
        return core::wrap(fmt::format("无法创建配置目录 {}", paths->config_dir.string()),
                          made.error());
    return paths;
}

}  // namespace ravo::settings
