// The coding agents and editors that the program knows, and how each of them is pointed at the
// gateway. Everything else about taking over an agent starts from its entry here.
//
// Paths beginning with "~/" lie in the user's home directory; expand_home makes them real ones.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/error.hpp"
#include "takeover/situation.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {

struct TakeoverPreview;

// What a takeover does with an agent's own files. Most agents have none that it writes: variables
// in the shell's start-up file are enough for them.
struct AgentConfig {
    using Operation = core::Result<void> (*)(const Situation&);
    using Probe = core::Result<Drift> (*)(const Situation&);
    static core::Result<void> nothing(const Situation&) { return {}; }
    static core::Result<Drift> no_drift(const Situation&) { return Drift({}); }
    static bool never(const Situation&) { return false; }
    static std::vector<std::string> no_options(const Situation&) { return {}; }
    static void no_preview(const Situation&, TakeoverPreview&) {}

    std::string_view kind = "user_env";
    std::string_view path{};
    Operation check = nothing;  // whether `apply` could write the files as they are now
    Operation apply = nothing;
    Operation clear = nothing;
    Probe drift = no_drift;
    // Whether the files themselves show a takeover, by any configuration.
    bool (*is_taken_over)(const Situation&) = never;
    bool names_model = false;  // so `apply` is due whenever the user chooses another one
    // For the command that starts the agent, so that it finds the gateway without these files.
    std::vector<std::string> (*launch_options)(const Situation&) = no_options;
    // Adds the keys that are written and what there is to know about them.
    void (*preview)(const Situation&, TakeoverPreview&) = no_preview;
};

struct AgentAdapter {
    using Texts = std::vector<std::string_view>;
    using Variables = std::vector<std::pair<std::string_view, std::string_view>>;

    std::string_view id;
    std::string_view name;
    std::string_view vendor;
    std::string_view client{};             // its name for `env install` and in launch scripts
    std::string_view protocol = "openai";  // or "anthropic"
    std::string_view profile{};            // describes the built-in profile of agents that have one
    Texts binaries{};                      // the commands that start it, the preferred one first
    Texts settings_dirs{};                 // one of these shows that it is installed
    Texts skill_dirs{};                    // skills are installed into the first
    Texts skill_collections{};             // skills of its plug-ins and clones; "*": any folder
    Texts project_skill_dirs{};            // relative to a project
    Variables env_vars{};                  // what a takeover sets, as resolve_env takes it
    Texts clear_vars{};                    // variables that would outdo those of the gateway
    AgentConfig config{};
    Texts writable_fields = {"OPENAI_API_KEY", "OPENAI_BASE_URL"};
    std::string_view note{};
    // What people look for when they mean it, and variables that its users have; "_" at the end
    // stands for all that begin so. Agents without them are found by their names.
    Texts keywords{};
    Texts env_markers{};
    bool editor = false;  // its command alone doesn't show that it is used as an agent
};

const std::vector<AgentAdapter>& agent_adapters();
// Null for an unknown agent. Letter case and blanks around the id don't matter.
const AgentAdapter* by_id(std::string_view id);

// How the files of an agent are written. One that is not in the table has those of Codex when it is
// started by "codex".
const AgentConfig& config_of(std::string_view id, const std::optional<std::string>& launch_command);

// Nothing for a blank path, or when the home directory is needed and unknown (empty). Relative
// paths start at home too.
std::optional<std::filesystem::path> expand_home(std::string_view path,
                                                 const std::filesystem::path& home);

// Where skills for an agent are installed: for an unknown one, where agents share theirs. The
// folder need not exist.
core::Result<std::filesystem::path> canonical_skill_dir(std::string_view id,
                                                        const std::filesystem::path& home);

}  // namespace ravo::takeover
