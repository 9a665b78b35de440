// The skills store of a runtime, and what its pages open on the user's screen.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "app/runtime.hpp"
#include "skills/paths.hpp"

namespace ravo::app {

skills::Store skill_store(const AppRuntime& runtime);

// Folders open with the editor that the store's settings name.
core::Result<void> open_skill_library(AppRuntime& runtime);
core::Result<void> open_skill(AppRuntime& runtime, std::string_view skill_id, bool staged,
                              const std::optional<std::string>& client);

// Starts "claude" or "codex" in a terminal window, pointed at the gateway. Without a folder to work
// in it starts at home.
net::Task<core::Result<void>> launch_client(AppRuntime& runtime, std::string client,
                                            std::optional<std::string> work_dir);

}  // namespace ravo::app
