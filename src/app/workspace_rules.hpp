// The rules and documents that every agent gets, as the user edits them.
#pragma once

#include <string>

#include "app/runtime.hpp"

namespace ravo::app {

// Both return all settings as they are after the change.
net::Task<core::Result<settings::AppConfig>> set_workspace_rules(AppRuntime& runtime,
                                                                 settings::WorkspaceRules rules);
net::Task<core::Result<settings::AppConfig>> set_workspace_inject_template(AppRuntime& runtime,
                                                                           std::string text);
std::string default_workspace_inject_template(AppRuntime& runtime);
// Sends a message to the webhook of the settings.
net::Task<core::Result<std::string>> test_workspace_notify(AppRuntime& runtime);

}  // namespace ravo::app
