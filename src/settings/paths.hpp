// Where the program keeps what belongs to its user.
//
// Everything lies in one directory, which the desktop program and the command line share:
// RAVO_CONFIG_DIR when that is set, else "Library/Application Support/ravo" in the home directory.
// Earlier versions used ".ravo" in the Documents folder and may still be at home there.
#pragma once

#include <filesystem>
#include <optional>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::settings {

struct AppPaths {
    explicit AppPaths(const std::filesystem::path& directory)
        : config_dir(directory),
          config_file(directory / "config.toml"),
          log_file(directory / "ravo.log") {}

    std::filesystem::path config_dir;
    std::filesystem::path config_file;
    std::filesystem::path log_file;
};

// What the system says about its user. Either may be unknown.
struct UserFolders {
    std::optional<std::filesystem::path> home;
    std::optional<std::filesystem::path> documents;

    static UserFolders find(const core::Environment& environment);
};

// Chooses the directory without creating it. A directory of earlier versions that a cloud service
// synchronises is moved to the new place first, because keys must not leave the machine.
core::Result<AppPaths> resolve_paths(const core::Environment& environment, const UserFolders& user);
// Creates the directory too.
core::Result<AppPaths> ensure_paths(const core::Environment& environment, const UserFolders& user);

// Copies a tree, links as links. Stops at the first failure and leaves what is copied so far.
core::Result<void> copy_dir_recursive(const std::filesystem::path& from,
                                      const std::filesystem::path& to);

}  // namespace ravo::settings
