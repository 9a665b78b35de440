// Points the Codex agent at the gateway, and gives its files back.
//
// Codex reads `config.toml` and `auth.json` from its home directory. A takeover changes a few keys
// in both files. If a file was edited after the takeover, a release only gives these keys their
// earlier values.
#pragma once

#include "takeover/borrowed_files.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {
struct TakeoverPreview;
}

namespace ravo::takeover::codex {

core::Result<std::vector<BorrowedFiles>> files(const User& user);

// Returns options for Codex's command line that lead Codex to the gateway. The key is not among
// them: Codex reads it from the variable OPENAI_API_KEY.
std::vector<std::string> launch_options(const Situation& situation);

struct ConfigStatus {
    std::string config_path;
    std::optional<std::string> openai_base_url;  // the address that Codex uses now
    std::optional<std::string> model;
    std::optional<std::string> model_provider;
    std::optional<std::string> wire_api;
    bool auth_exists = false;
    bool configured = false;  // Codex points at this gateway
};
ConfigStatus status(const settings::AppConfig& config, const User& user);

// Returns the keys that a takeover writes. Those in `auth.json` begin with "auth.json.".
const std::vector<std::string>& written_keys();
void preview(const Situation& situation, TakeoverPreview& preview);

}  // namespace ravo::takeover::codex
