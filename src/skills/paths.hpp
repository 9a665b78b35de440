// Where the skills store keeps its things, and what every operation of the store works with.
//
// The store has one folder in the configuration directory, which both programs use at the same
// time. In it are a library of installed skills, a cache with clones of other people's git
// repositories, and what it remembers about both.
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
    std::filesystem::path skills_dir;     // the library: a folder a skill, named by its id
    std::filesystem::path cache_dir;      // clones, named by the id of their repository
    std::filesystem::path replaced_dir;   // what had to give way to skills
    std::filesystem::path repos_file;     // repos.hpp
    std::filesystem::path settings_file;  // settings.hpp
    std::filesystem::path staged_file;    // records.hpp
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
    std::function<bool()> stop = {};  // asked while git runs: whether it is no longer wanted
    StorePaths paths{config_dir};
};

// Empty where there can be no lock; one goes on without it. An error means that another program has
// not given it back.
using Lock = core::Result<std::optional<core::FileLock>>;

// Hold it while you change the library, the folders of agents or the records of either, but never
// while git runs.
Lock lock_library(const StorePaths& paths);

// Names become parts of paths. Answers the name when it can only be one; `label` says in the
// complaint what it is the name of.
core::Result<std::string> validate_single_segment(std::string_view name, std::string_view label);

// Where Claude Code keeps its plug-ins, present or not.
core::Result<std::filesystem::path> claude_plugins_dir(const takeover::User& user);

// Whole seconds since 1970, as the records of the store hold them.
std::string now_secs(const core::Clock& clock);
// Since then, for the log.
std::int64_t elapsed_ms(const core::Clock& clock, core::SteadyTime since);

}  // namespace ravo::skills
