// Points the Codex agent at the gateway and gives its files back.
//
// Codex reads `config.toml` and `auth.json` from its home directory. A takeover changes single keys
// in both. In a file that was edited since, a release gives only these keys their earlier values.
#pragma once

#include "takeover/borrowed_files.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {
struct TakeoverPreview;
}

namespace ravo::takeover::codex {

// CODEX_HOME, or ".codex" in the user's home directory.
core::Result<std::filesystem::path> home_dir(const User& user);

// Whether a takeover could write the files as they are now. It never writes any that are not valid.
core::Result<void> check(const Situation& situation);
core::Result<void> apply(const Situation& situation);
core::Result<void> clear(const Situation& situation);
// Whether the files are taken over, by any configuration.
bool is_taken_over(const Situation& situation);

// The same on Codex's command line. The key is not among them: the command has it in
// OPENAI_API_KEY.
std::vector<std::string> launch_options(const Situation& situation);

struct ConfigStatus {
    std::string config_path;
    std::optional<std::string> openai_base_url;  // what Codex would use
    std::optional<std::string> model;
    std::optional<std::string> model_provider;
    std::optional<std::string> wire_api;
    bool auth_exists = false;
    bool configured = false;  // Codex points at this gateway
};
ConfigStatus status(const settings::AppConfig& config, const User& user);

// The keys that a takeover writes, "auth.json." before those of that file.
const std::vector<std::string>& written_keys();
void preview(const Situation& situation, TakeoverPreview& preview);

// The files as the operations above treat them.
core::Result<BorrowedFiles> borrowed_files(const User& user);

}  // namespace ravo::takeover::codex
