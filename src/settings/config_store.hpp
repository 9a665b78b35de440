// The configuration file, which the desktop program, the command line and the user's own editor
// all change.
//
//     auto store = ConfigStore::load_or_init_config(environment, user).value();
//     store->config()->port;
//     store->edit_config([](AppConfig& config) { config.port = 9000; });
//
// Reading is cheap and never out of date. An edit always starts from what the file holds at that
// moment, so that no program undoes what another one did, and edits wait for each other, also
// between programs. Any thread may use a store.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>

#include "core/files.hpp"
#include "core/guarded.hpp"
#include "core/watched_file.hpp"
#include "settings/config.hpp"
#include "settings/free_routes.hpp"
#include "settings/paths.hpp"

namespace ravo::settings {

// A file beside the configuration that stands for "done": earlier versions took over Codex without
// being asked, and it is given back once. Nothing of theirs is in a configuration that is new.
inline constexpr std::string_view kCodexGivenBack = "migrated-claude-only-v1";

using ConfigSnapshot = std::shared_ptr<const AppConfig>;

class ConfigStore {
public:
    // For the start of a program. Without a file, makes the first configuration and saves it.
    static core::Result<std::shared_ptr<ConfigStore>> load_or_init_config(
        const core::Environment& environment, const UserFolders& user);

    // Starts from `config` until there is a file.
    ConfigStore(AppPaths paths, FreeRoutes free_routes, AppConfig config = {});

    const AppPaths& paths() const { return paths_; }
    const FreeRoutes& free_routes() const { return free_routes_; }

    // The newest configuration: the same object until something changes it. Costs a question
    // whether the file has changed, and reads the file when it has. A file that can't be read or
    // understood changes nothing.
    ConfigSnapshot config();

    // Changes the configuration, normalises it and saves it when it is another one. `change` takes
    // an AppConfig& and may return a Result<void>; when it refuses, or anything else fails, nothing
    // has changed. It must not use the store. Waits for files and for other programs: not for the
    // threads that carry requests.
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
        std::optional<core::FileStamp> seen;  // the file that was last looked into
    };

    core::Result<ConfigSnapshot> edit(const std::function<core::Result<void>(AppConfig&)>& change);

    const AppPaths paths_;
    const core::WatchedFile file_;
    const FreeRoutes free_routes_;
    core::Guarded<Newest> newest_;
    std::mutex editing_;
};

// Reads, checks and normalises one configuration file.
core::Result<AppConfig> load_config_file(const std::filesystem::path& file);

// Brings the ids and addresses of providers, the active one and the workspace rules into the form
// that the rest of the program relies on. A second run changes nothing.
void normalize_config(AppConfig& config);

// Held, where there can be locks, while one of the files that the user edits through the programs
// is read, changed and replaced.
core::Result<std::optional<core::FileLock>> lock_config_dir(const std::filesystem::path& directory);

}  // namespace ravo::settings
