// The records of the store. "staged.json" lists the skills in the library, "mounted.json" the
// places where they are mounted. Hold lock_library to change them.
//
// To mount a skill means to copy it into a folder where an agent looks for skills. These records
// are what the user sees. copies.hpp manages the copied files.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/store.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct StagedSkillRecord {
    std::string name;
    std::string repo_id;        // or "local", "git-import" or "import"
    std::string relative_path;  // the path in its repository
    std::string installed_at;   // a text from now_secs

    static constexpr std::string_view record_name = "StagedSkillRecord";
    static constexpr auto fields = core::Fields{
        core::required("name", &StagedSkillRecord::name),
        core::required("repo_id", &StagedSkillRecord::repo_id),
        core::required("relative_path", &StagedSkillRecord::relative_path),
        core::required("installed_at", &StagedSkillRecord::installed_at),
    };
};

struct StagedMeta {
    std::map<std::string, StagedSkillRecord> skills;  // by the skill's id

    static constexpr std::string_view record_name = "StagedMeta";
    static constexpr auto fields = core::Fields{core::required("skills", &StagedMeta::skills)};
};

// The agents are those of takeover profiles. Upper and lower case of their ids count as the same.
// Claude Code and Codex have members of their own, which the functions below keep up to date.
struct MountedSkillRecord {
    std::optional<std::string> claude_folder;
    std::optional<std::string> codex_folder;
    std::optional<std::string> folder_name;  // older versions wrote this instead of claude_folder
    std::optional<std::string> mounted_at;
    // Both hold the name of the skill's folder: by the agent's id, and by the folder of skills.
    std::map<std::string, std::string> agents;
    std::map<std::string, std::string> custom_paths;

    void set_agent_mount(std::string_view agent_id, const std::string& folder);
    void clear_agent_mount(std::string_view agent_id);
    std::vector<std::string> mounted_agent_ids() const;
    std::vector<std::string> mounted_custom_paths() const;
    std::optional<std::string> claude_folder_name() const;
    std::optional<std::string> folder_for(std::string_view agent_id) const;
    bool is_empty_mount() const;

    static constexpr std::string_view record_name = "MountedSkillRecord";
    static constexpr auto fields = core::Fields{
        core::defaulted("claude_folder", &MountedSkillRecord::claude_folder),
        core::defaulted("codex_folder", &MountedSkillRecord::codex_folder),
        core::defaulted("folder_name", &MountedSkillRecord::folder_name),
        core::defaulted("mounted_at", &MountedSkillRecord::mounted_at),
        core::defaulted("agents", &MountedSkillRecord::agents),
        core::defaulted("custom_paths", &MountedSkillRecord::custom_paths),
    };
};

struct MountedMeta {
    std::map<std::string, MountedSkillRecord> skills;

    static constexpr std::string_view record_name = "MountedMeta";
    static constexpr auto fields = core::Fields{core::required("skills", &MountedMeta::skills)};
};

StagedMeta load_staged_meta(const StorePaths& paths);
core::Result<void> save_staged_meta(const StorePaths& paths, const StagedMeta& staged);
MountedMeta load_mounted_meta(const StorePaths& paths);
// Leaves out records without any mount.
core::Result<void> save_mounted_meta(const StorePaths& paths, MountedMeta mounted);

}  // namespace ravo::skills
