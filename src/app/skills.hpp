// Opens the skills store, its skills and the agents that use them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "app/runtime.hpp"
#include "skills/paths.hpp"

namespace ravo::app {

skills::Store skill_store(const AppRuntime& runtime);

// Both open a folder with the editor that the store's settings name.
core::Result<void> open_skill_library(AppRuntime& runtime);
core::Result<void> open_skill(AppRuntime& runtime, std::string_view skill_id, bool staged,
                              const std::optional<std::string>& client);

// Starts "claude" or "codex" in a terminal window, connected to the gateway. Without `work_dir`, it
// starts in the user's home.
net::Task<core::Result<void>> launch_client(AppRuntime& runtime, std::string client,
                                            std::optional<std::string> work_dir);

}  // namespace ravo::app
