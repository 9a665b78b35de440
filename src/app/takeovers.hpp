// Takes over agents and releases them. The agent's files and the record of taken-over agents change
// together. The record is `active_takeover_ids` in the settings.
//
// An agent is only pointed at a gateway that answers. If there is none and none may be started, the
// error begins with "gateway_not_running:", so that a page can offer to start one.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <thread>

#include "app/runtime.hpp"
#include "takeover/client_environment.hpp"
#include "takeover/profile_view.hpp"

namespace ravo::app {

// Starts a gateway if there is none, unless `auto_start` is false.
net::Task<core::Result<takeover::TakeoverProfileView>> apply_takeover_profile(
    AppRuntime& runtime, std::string id, std::optional<bool> auto_start = {});
net::Task<core::Result<takeover::TakeoverProfileView>> release_takeover_profile(AppRuntime& runtime,
                                                                                std::string id);
net::Task<core::Result<takeover::Drift>> probe_takeover_drift(AppRuntime& runtime, std::string id);

// `client` is "claude", "codex" or "all", as in client_environment.hpp. Without `client`,
// install_clients_env takes over Claude Code and starts a gateway only if `auto_start` is true.
// uninstall_clients_env then releases all agents, also those that were taken over in another way.
net::Task<core::Result<takeover::ClientsEnvStatus>> install_clients_env(
    AppRuntime& runtime, std::optional<std::string> client = {},
    std::optional<bool> auto_start = {});
net::Task<core::Result<takeover::ClientsEnvStatus>> uninstall_clients_env(
    AppRuntime& runtime, std::optional<std::string> client = {});
// Writes the files of all recorded agents again.
net::Task<core::Result<takeover::ClientsEnvStatus>> repair_clients_env(AppRuntime& runtime);
net::Task<takeover::ClientsEnvStatus> clients_env_status_live(AppRuntime& runtime);

// One switch for Claude Code and Codex. On: takes over Claude Code, and Codex if it was taken over
// before. Off: gives back both. Other agents stay as they are.
net::Task<core::Result<takeover::ClientsEnvStatus>> set_auto_takeover(AppRuntime& runtime,
                                                                      bool enabled);

// For the end of a program. Gives everything back but keeps the record, so that the next start
// takes over the same agents again.
net::Task<core::Result<void>> clear_takeover_writes(AppRuntime& runtime);

}  // namespace ravo::app
