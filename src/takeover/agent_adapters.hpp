// The coding agents and editors that the program knows. The entry of an agent tells how to find the
// agent, how to point it at the gateway, and where its skills are.
//
// Paths that begin with "~/" lie in the user's home directory. expand_home() returns the full path.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/error.hpp"
#include "takeover/borrowed_files.hpp"
#include "takeover/situation.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {

struct TakeoverPreview;

// How a takeover changes an agent's own files. It leaves the files of most agents alone: variables
// in the shell's start-up file are enough for them.
struct AgentConfig {
    using Files = core::Result<std::vector<BorrowedFiles>>;
    static Files no_files(const User&) { return std::vector<BorrowedFiles>(); }
    static core::Result<Drift> no_drift(const Situation&) { return Drift({}); }
    static std::vector<std::string> no_options(const Situation&) { return {}; }
    static void no_preview(const Situation&, TakeoverPreview&) {}

    std::string_view kind = "user_env";
    std::string_view path{};
    Files (*files)(const User&) = no_files;
    core::Result<Drift> (*drift)(const Situation&) = no_drift;
    // Whether the files name the user's model. If they do, `apply` must run again when the user
    // chooses another model.
    bool names_model = false;
    // Returns options for the command that starts the agent. They lead the agent to the gateway
    // without any change to its files.
    std::vector<std::string> (*launch_options)(const Situation&) = no_options;
    // Adds the keys that `apply` writes, and warnings for the user.
    void (*preview)(const Situation&, TakeoverPreview&) = no_preview;

    // Fails when `apply` could not change the files. Invalid files are never changed.
    core::Result<void> check(const Situation& situation) const;
    // Both functions go on after a failure, and return the first one.
    core::Result<void> apply(const Situation& situation) const;
    core::Result<void> clear(const Situation& situation) const;
    // Whether the files are taken over, by this or another configuration.
    bool is_taken_over(const Situation& situation) const;
};

struct AgentAdapter {
    using Texts = std::vector<std::string_view>;
    using Variables = std::vector<std::pair<std::string_view, std::string_view>>;

    std::string_view id;
    std::string_view name;
    std::string_view vendor;
    std::string_view client{};             // the agent's name in "env install" and launch scripts
    std::string_view protocol = "openai";  // or "anthropic"
    std::string_view profile{};            // describes the built-in profile, if there is one
    Texts binaries{};                      // the commands that start the agent, the best one first
    Texts settings_dirs{};                 // the agent is installed when one of these exists
    Texts skill_dirs{};                    // new skills are installed into the first one
    Texts skill_collections{};             // skills in plug-ins and repositories; "*": any name
    Texts project_skill_dirs{};            // relative to the project's folder
    Variables env_vars{};                  // what a takeover sets; resolve_env() fills in values
    Texts clear_vars{};                    // what a takeover unsets, as it would win over env_vars
    AgentConfig config{};
    Texts writable_fields = {"OPENAI_API_KEY", "OPENAI_BASE_URL"};
    std::string_view note{};
    // Search words that find the agent. An agent without search words is found by its name, maker
    // or command.
    Texts keywords{};
    // Variables that users of the agent often have. A name that ends in "_" stands for all
    // variables that begin with it.
    Texts env_markers{};
    bool editor = false;  // the command alone doesn't show that an agent is installed
};

const std::vector<AgentAdapter>& agent_adapters();
// Returns null for an unknown agent. Upper and lower case and spaces around the id make no
// difference.
const AgentAdapter* by_id(std::string_view id);

// Returns how the agent's own files are written. An unknown agent that is started by the command
// "codex" has the files of Codex.
const AgentConfig& config_of(std::string_view id, const std::optional<std::string>& launch_command);

// Returns the full path. A relative path starts in the home directory, too. Returns nothing for a
// blank path, and when the home directory is needed but unknown (empty).
std::optional<std::filesystem::path> expand_home(std::string_view path,
                                                 const std::filesystem::path& home);

// Returns the folder into which skills for an agent are installed. The folder may not exist yet.
// For an unknown agent, it is the folder that agents share.
core::Result<std::filesystem::path> canonical_skill_dir(std::string_view id,
                                                        const std::filesystem::path& home);

}  // namespace ravo::takeover
