// Takes over coding agents, so that they use the gateway, and releases them again.
//
// A takeover can write variables for new terminals, the agent's own configuration, and a skill that
// tells the agent about the gateway. The functions here and in client_environment.hpp expect that
// no other program changes these files. So the caller must hold lock_agent_files() until an
// operation is complete. The caller also stores in the settings which agents are taken over.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/files.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/profiles.hpp"
#include "takeover/shell_files.hpp"
#include "takeover/situation.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {

// While this lock exists, no other RAVO program of the user changes agents' files. Programs with
// another configuration wait, too.
struct AgentFilesLock {
    core::FileLock configuration;
    std::optional<core::FileLock> home;
};
core::Result<AgentFilesLock> lock_agent_files(const std::filesystem::path& config_dir,
                                              const std::filesystem::path& home);

// What a takeover writes besides the agent's own files.
struct TakeoverParts {
    bool variables = true;  // for new terminals
    bool skill = true;
};

// Take over an agent at the user's present place, or release it everywhere. Both functions return
// the agent's profile.
core::Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id,
                                            TakeoverParts parts = {});
core::Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id);

// Gives the gateway's present address, key and model to an agent that is taken over. This happens
// at the places where it was taken over, and only if no other configuration has taken it over
// since.
core::Result<void> refresh(Situation& situation, std::string_view id);

// Returns the functions that write the agent's own files.
const AgentConfig& files_of(const std::filesystem::path& config_dir, std::string_view id);

// Releases an agent, but leaves the skill. Also works when the agent's profile no longer exists.
core::Result<void> release_agent(Situation& situation, std::string_view id);

// Releases everything that was taken over with settings that no longer exist.
core::Result<void> clean_up(Situation& situation);

// Removes the gateway's skill from all agents. Does nothing while an agent is taken over, because
// agents share their skill folders. release_profile() calls this after the last agent.
void remove_all_skills(const Situation& situation);

// Returns whether an agent's own list of models differs from what a takeover would write now. Most
// agents have no such list.
core::Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id);

}  // namespace ravo::takeover
