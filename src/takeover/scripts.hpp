// Scripts in the configuration directory, for terminals.
//
// "claude-ravo.sh" and "codex-ravo.sh" start either client at the gateway, taken over or not. While
// any agent is taken over, new terminals have "bin" on their PATH, and "ravo-cli" in it starts the
// program with this configuration.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "takeover/situation.hpp"

namespace ravo::takeover {

core::Result<void> write_launch_scripts(const Situation& situation);
std::string launch_script_basename(std::string_view client);

std::filesystem::path programs_dir(const std::filesystem::path& config_dir);
core::Result<void> write_cli_script(const Situation& situation);
void remove_cli_script(const std::filesystem::path& config_dir);

}  // namespace ravo::takeover
