// Finds the folder for all files that the program keeps for its user.
//
// The desktop program and the command line share this folder. RAVO_CONFIG_DIR names it. If that is
// not set, it is "Library/Application Support/ravo" in the home folder. Earlier versions used
// ".ravo" in the Documents folder, which may still be in use.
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

// The user's folders, as the system names them. Both may be unknown.
struct UserFolders {
    std::optional<std::filesystem::path> home;
    std::optional<std::filesystem::path> documents;

    static UserFolders find(const core::Environment& environment);
};

// Returns the folder that is used when RAVO_CONFIG_DIR is not set.
std::filesystem::path standard_config_dir(const std::filesystem::path& home);

// Returns the folder without creating it. If a cloud service synchronises the folder of an earlier
// version, it is moved to the new place first, because keys must not leave the machine.
core::Result<AppPaths> resolve_paths(const core::Environment& environment, const UserFolders& user);
// Returns the folder and creates it when it is missing.
core::Result<AppPaths> ensure_paths(const core::Environment& environment, const UserFolders& user);

}  // namespace ravo::settings
