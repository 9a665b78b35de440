// The configuration file. The desktop program, the command line and the user's own editor change
// it.
//
//     auto store = ConfigStore::load_or_init_config(environment, user).value();
//     store->config()->port;
//     store->edit_config([](AppConfig& config) { config.port = 9000; });
//
// Reading is cheap and always gives the newest settings. An edit starts from the current content of
// the file, so it never undoes the edit of another program. Edits wait for each other, even in
// different programs. Any thread may use a store.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>

#include "core/files.hpp"
#include "core/guarded.hpp"
#include "settings/config.hpp"
#include "settings/free_routes.hpp"
#include "settings/paths.hpp"

namespace ravo::settings {

// The name of a file that marks a finished job. Earlier versions took over Codex without asking, so
// Codex is given back once. A new configuration gets this file at once, because it has nothing to
// give back.
inline constexpr std::string_view kCodexGivenBack = "migrated-claude-only-v1";

using ConfigSnapshot = std::shared_ptr<const AppConfig>;

class ConfigStore {
public:
    // Call this at the start of a program. If there is no file, it creates one with the first
    // settings.
    static core::Result<std::shared_ptr<ConfigStore>> load_or_init_config(
        const core::Environment& environment, const UserFolders& user);

    // Uses `config` as long as there is no file.
    ConfigStore(AppPaths paths, FreeRoutes free_routes, AppConfig config = {});

    const AppPaths& paths() const { return paths_; }
    const FreeRoutes& free_routes() const { return free_routes_; }

    // Returns the newest settings. Two calls return the same object if nothing has changed between
    // them. The file is only read when it has changed. While it can't be read or is invalid, the
    // last settings stay.
    ConfigSnapshot config();

    // Returns why the newest settings don't come from the file, or nothing when they do.
    std::optional<core::Error> file_error();

    // Changes the settings and saves them if they are different. `change` takes an AppConfig& and
    // may return a Result<void>. When it returns an error or anything else fails, nothing changes.
    // `change` must not use the store. This waits for files and other programs, so never call it on
    // a network loop.
    template <class Change>
    core::Result<ConfigSnapshot> edit_config(Change&& change) {
        return edit([&](AppConfig& config) -> core::Result<void> {
            if constexpr (std::is_void_v<std::invoke_result_t<Change, AppConfig&>>) {
                change(config);
                return {};
            } else {
                return change(config);
            }
        });
    }

private:
    struct Newest {
        ConfigSnapshot config;
        std::optional<core::FileStamp> seen;  // the file as it was when it was last read
        std::optional<core::Error> file_error = std::nullopt;
    };

    core::Result<ConfigSnapshot> edit(const std::function<core::Result<void>(AppConfig&)>& change);

    const AppPaths paths_;
    const FreeRoutes free_routes_;
    core::Guarded<Newest> newest_;
    std::mutex editing_;
};

// Reads, checks and normalises a configuration file.
core::Result<AppConfig> load_config_file(const std::filesystem::path& file);

// Brings providers, the active provider and the workspace rules into the form that the program
// expects. Calling it twice changes nothing more.
void normalize_config(AppConfig& config);

// Locks the files in the configuration folder that the user edits through our programs. Keep the
// lock from reading a file until it is replaced. Returns no lock where locks are impossible.
core::Result<std::optional<core::FileLock>> lock_config_dir(const std::filesystem::path& directory);

}  // namespace ravo::settings
