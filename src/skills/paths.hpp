// The folders of the skills store, and what all its functions need.
//
// The store has one folder inside the configuration folder. Both programs use it at the same time.
// It holds the library of installed skills, clones of other people's git repositories, and records
// about both.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "core/files.hpp"
#include "takeover/user.hpp"

namespace ravo::skills {

struct StorePaths {
    explicit StorePaths(const std::filesystem::path& config_dir);

    std::filesystem::path root;
    std::filesystem::path skills_dir;     // the library: one folder for each skill, named by its id
    std::filesystem::path cache_dir;      // clones: one folder for each repository, named by its id
    std::filesystem::path replaced_dir;   // folders that were replaced by skills
    std::filesystem::path repos_file;     // see repos.hpp
    std::filesystem::path settings_file;  // see settings.hpp
    std::filesystem::path staged_file;    // see records.hpp
    std::filesystem::path mounted_file;

    std::filesystem::path staged_skill_dir(std::string_view skill_id) const {
        return skills_dir / skill_id;
    }
    core::Result<void> ensure_dirs() const;
};

struct Store {
    std::filesystem::path config_dir;
    takeover::User user;
    const core::Clock& clock = core::Clock::system();
    std::function<bool()> stop = {};  // called while git runs; returns true to end it
    StorePaths paths{config_dir};
};

// Empty where locks are impossible. The caller then works without a lock. An error means that
// another program still holds the lock.
using Lock = core::Result<std::optional<core::FileLock>>;

// Hold this lock while you change the library, the folders of agents or their records. Never hold
// it while git runs.
Lock lock_library(const StorePaths& paths);

// Returns the name if it can be one part of a path, and otherwise an error. `label` is the name's
// description in the error message.
core::Result<std::string> validate_single_segment(std::string_view name, std::string_view label);

// Returns the folder in which Claude Code keeps its plug-ins. The folder may not exist.
core::Result<std::filesystem::path> claude_plugins_dir(const takeover::User& user);

// Returns the whole seconds since 1970, in the form that the store's records use.
std::string now_secs(const core::Clock& clock);
// Returns the milliseconds since `since`, for the log.
std::int64_t elapsed_ms(const core::Clock& clock, core::SteadyTime since);

}  // namespace ravo::skills
