// Taking over agents and releasing them, as users do it: the agent's files and the record of what
// is taken over change together.
//
// The record is `active_takeover_ids` in the settings. Whoever starts a takeover first makes sure
// that a gateway answers.
#pragma once

#include <string_view>

#include "app/runtime.hpp"
#include "takeover/client_environment.hpp"
#include "takeover/profile_view.hpp"

namespace ravo::app {

core::Result<takeover::TakeoverProfileView> apply_takeover_profile(AppRuntime& runtime,
                                                                   std::string_view id);
core::Result<takeover::TakeoverProfileView> release_takeover_profile(AppRuntime& runtime,
                                                                     std::string_view id);
core::Result<takeover::Drift> probe_takeover_drift(AppRuntime& runtime, std::string_view id);

// `client` is "claude", "codex" or "all", as in client_environment.hpp. Removing "all" releases
// every agent, whatever took it over.
core::Result<takeover::ClientsEnvStatus> install_clients_env(AppRuntime& runtime,
                                                             std::string_view client);
core::Result<takeover::ClientsEnvStatus> uninstall_clients_env(AppRuntime& runtime,
                                                               std::string_view client);
// Writes again what the record says.
core::Result<takeover::ClientsEnvStatus> repair_clients_env(AppRuntime& runtime);
takeover::ClientsEnvStatus clients_env_status_live(AppRuntime& runtime);

// For the end of a program: gives everything back and leaves the record as it is, so that the next
// start takes over again.
core::Result<void> clear_takeover_writes(AppRuntime& runtime);

}  // namespace ravo::app
