// Points a coding agent at the gateway, and releases it again.
//
// What is written depends on the agent: variables for new terminals, its own configuration, and a
// skill that tells it about the gateway. The functions here and in client_environment.hpp expect
// that no other program changes these files: hold lock_agent_files() until an operation is
// complete. The caller also records in the settings which agents are taken over.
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

// While this lock lives, no other program of the user changes agents' files. Programs with another
// configuration wait, too.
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

// Take an agent over and give it back. Both return the agent's profile.
core::Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id,
                                            TakeoverParts parts = {});
core::Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id);

// Returns how the agent's own files are written.
const AgentConfig& files_of(const std::filesystem::path& config_dir, std::string_view id);

// Gives an agent back but leaves the skill. The agent's profile may be gone.
core::Result<void> release_agent(Situation& situation, std::string_view id);

// Gives back what was taken over with settings that no longer exist.
core::Result<void> clean_up(Situation& situation);

// Removes the gateway's skill from all agents, unless an agent is still taken over: agents share
// their skill folders. release_profile() does this after the last agent.
void remove_all_skills(const Situation& situation);

// Tells what has changed since the takeover in an agent's own list of models. Most agents have
// none.
core::Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id);

// Whether another configuration has taken the agent over since this one did.
bool belongs_to_another(const Situation& situation, std::string_view id);

// Records the gateway's present address and key for an agent that belongs to another configuration.
// The agent gets them when the other configuration gives it back.
void refresh_record(const Situation& situation, std::string_view id);

// Returns a function that knows the values which earlier versions wrote into start-up files.
KnownValue written_by_earlier_versions(const Situation& situation);
// Whether a value leads to the address that the settings hold.
bool leads_to_gateway(const settings::AppConfig& config, std::string_view value);
// Whether a variable looks as if it got its value from a takeover: the gateway's key, or an address
// where it may have answered. Everything else on this machine belongs to other programs.
bool should_clear_takeover_env(const settings::AppConfig& config, std::string_view value);

}  // namespace ravo::takeover
