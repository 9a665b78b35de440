// Taking over agents and releasing them, as users do it: the agent's files and the record of what
// is taken over change together. The record is `active_takeover_ids` in the settings.
//
// An agent is only led to a gateway that answers. Unless one may be started, a takeover fails with
// "gateway_not_running:" at the front, so that a page can offer to start it.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <thread>

#include "app/runtime.hpp"
#include "takeover/client_environment.hpp"
#include "takeover/profile_view.hpp"

namespace ravo::app {

// Starts a gateway unless told not to.
net::Task<core::Result<takeover::TakeoverProfileView>> apply_takeover_profile(
    AppRuntime& runtime, std::string id, std::optional<bool> auto_start = {});
net::Task<core::Result<takeover::TakeoverProfileView>> release_takeover_profile(AppRuntime& runtime,
                                                                                std::string id);
net::Task<core::Result<takeover::Drift>> probe_takeover_drift(AppRuntime& runtime, std::string id);

// `client` is "claude", "codex" or "all", as in client_environment.hpp. Installing means Claude
// Code when there is none and starts a gateway only when told to. Removing means all, and all of
// them are released then, however they were taken over.
net::Task<core::Result<takeover::ClientsEnvStatus>> install_clients_env(
    AppRuntime& runtime, std::optional<std::string> client = {},
    std::optional<bool> auto_start = {});
net::Task<core::Result<takeover::ClientsEnvStatus>> uninstall_clients_env(
    AppRuntime& runtime, std::optional<std::string> client = {});
// Writes again what the record says.
net::Task<core::Result<takeover::ClientsEnvStatus>> repair_clients_env(AppRuntime& runtime);
net::Task<takeover::ClientsEnvStatus> clients_env_status_live(AppRuntime& runtime);

// Claude Code, and Codex beside it when it was taken over before, with one switch. Off gives back
// both; other agents stay.
net::Task<core::Result<takeover::ClientsEnvStatus>> set_auto_takeover(AppRuntime& runtime,
                                                                      bool enabled);

// For the end of a program: gives everything back and leaves the record as it is, so that the next
// start takes over again.
net::Task<core::Result<void>> clear_takeover_writes(AppRuntime& runtime);

}  // namespace ravo::app
