// The coding agents and editors that the program knows, and how each of them is pointed at the
// gateway. Everything else about taking over an agent starts from its entry here.
//
// Paths beginning with "~/" lie in the user's home directory; expand_home makes them real ones.
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "core/error.hpp"
#include "core/record.hpp"

namespace ravo::takeover {

// What a takeover writes.
enum class ConfigKind {
    UserEnv,        // variables in the shell's start-up file
    CodexToml,      // config.toml and auth.json of Codex
    WorkbuddyJson,  // the model list of WorkBuddy
    DshPatchYaml    // a patch in each profile of DSH
};
constexpr auto spellings(ConfigKind) {
    using K = ConfigKind;
    return std::array{core::Spelling{"user_env", K::UserEnv},
                      core::Spelling{"codex_toml", K::CodexToml},
                      core::Spelling{"workbuddy_json", K::WorkbuddyJson},
                      core::Spelling{"dsh_patch_yaml", K::DshPatchYaml}};
}

struct AgentAdapter {
    using Texts = std::vector<std::string_view>;

    std::string_view id;
    std::string_view name;
    std::string_view vendor;
    std::string_view protocol = "openai";  // or "anthropic"
    Texts binaries{};                      // the commands that start it, the preferred one first
    Texts settings_dirs{};                 // one of these shows that it is installed
    Texts skill_dirs{};                    // skills are installed into the first
    Texts project_skill_dirs{};            // relative to a project
    ConfigKind config_kind = ConfigKind::UserEnv;
    std::string_view config_path{};  // the agent's own file that is written, if any
    Texts writable_fields = {"OPENAI_API_KEY", "OPENAI_BASE_URL"};
    Texts clear_vars{};  // variables that would outdo those of the gateway
    std::string_view note{};
};

const std::vector<AgentAdapter>& agent_adapters();
// Null for an unknown agent. Letter case and blanks around the id don't matter.
const AgentAdapter* by_id(std::string_view id);

// Nothing for a blank path, or when the home directory is needed and unknown (empty). Relative
// paths start at home too.
std::optional<std::filesystem::path> expand_home(std::string_view path,
                                                 const std::filesystem::path& home);

// Where skills for an agent are installed: for an unknown one, where agents share theirs. The
// folder need not exist.
core::Result<std::filesystem::path> canonical_skill_dir(std::string_view id,
                                                        const std::filesystem::path& home);

}  // namespace ravo::takeover
