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

// Other programs that use this configuration wait, and those with another one in the same home
// directory.
struct AgentFilesLock {
    core::FileLock configuration;
    std::optional<core::FileLock> home;
};
core::Result<AgentFilesLock> lock_agent_files(const std::filesystem::path& config_dir,
                                              const std::filesystem::path& home);

// What a takeover has besides the agent's own files.
struct TakeoverParts {
    bool variables = true;  // for new terminals
    bool skill = true;
};

// Both answer the profile that has this id.
core::Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id,
                                            TakeoverParts parts = {});
core::Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id);

// How the agent's own files are written.
const AgentConfig& files_of(const std::filesystem::path& config_dir, std::string_view id);

// A release without the skill, also for an agent whose profile has gone since.
core::Result<void> release_agent(Situation& situation, std::string_view id);

// Gives back what no configuration has on record any more: its directory has gone.
core::Result<void> clean_up(Situation& situation);

// Agents share skill folders, so ours stays in all of them until no agent is taken over any more.
// Releasing the last one does this by itself.
void remove_all_skills(const Situation& situation);

// What has changed since the takeover in the models of an agent that keeps its own list of them.
// Nothing ever, for agents without one.
core::Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id);

// Whether another configuration has taken the agent over since this one did.
bool belongs_to_another(const Situation& situation, std::string_view id);

// For such an agent: the address and key that it gets when the other configuration gives it back.
void refresh_record(const Situation& situation, std::string_view id);

// Knows the lines of takeovers that have no mark yet, by what was handed out. Those of versions
// that kept no record are known by their look.
KnownValue written_by_earlier_versions(const Situation& situation);
// Whether a value leads to the address that the settings hold.
bool leads_to_gateway(const settings::AppConfig& config, std::string_view value);
// Whether a variable looks as if it got its value from a takeover: the gateway's key, or an address
// where it may have answered. Everything else on this machine belongs to other programs.
bool should_clear_takeover_env(const settings::AppConfig& config, std::string_view value);

}  // namespace ravo::takeover
