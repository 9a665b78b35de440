// Points the Codex agent at the gateway and gives its files back.
//
// Codex reads `config.toml` and `auth.json` from its home directory. A takeover changes single keys
// in both and records their texts before and after it in `ravo-takeover-state.json` beside them.
// A release restores a file that nobody has touched since, byte for byte. In one that was edited,
// by the user or by Codex itself, it gives only the gateway's own keys their earlier values.
//
// Taking over again first works out what a release would leave at this moment, so what was edited
// in between belongs to the owner's text from then on.
#pragma once

#include "settings/config.hpp"
#include "takeover/file_steps.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

// CODEX_HOME, or ".codex" in the user's home directory.
core::Result<std::filesystem::path> codex_home_dir(const User& user);

// Returns the path of config.toml. Files that are not valid are never written.
core::Result<std::filesystem::path> apply_codex_config(const settings::AppConfig& config,
                                                       const User& user, const core::Clock& clock);
core::Result<void> clear_ravo_codex_overrides(const settings::AppConfig& config, const User& user);

struct CodexConfigStatus {
    std::string config_path;
    std::optional<std::string> openai_base_url;  // what Codex would use
    std::optional<std::string> model;
    std::optional<std::string> model_provider;
    std::optional<std::string> wire_api;
    bool auth_exists = false;
    bool configured = false;  // Codex points at this gateway
};
CodexConfigStatus codex_config_status(const settings::AppConfig& config, const User& user);

core::Result<std::optional<std::string>> read_openai_base_url(const User& user);

// What the two operations do, step by step.
core::Result<std::vector<FileStep>> plan_codex_takeover(const settings::AppConfig& config,
                                                        const User& user, const core::Clock& clock);
core::Result<std::vector<FileStep>> plan_codex_release(const settings::AppConfig& config,
                                                       const User& user);

}  // namespace ravo::takeover
