// The user's keys are no business of the model's.
//
// A command that may read the files in which they lie waits for a go-ahead, though it changes
// nothing. And whatever a command prints, the keys that are known are masked in it: they turn up in
// other places, too.
#pragma once

#include "agent/shell_run.hpp"
#include "app/runtime.hpp"

namespace ravo::agent {

// For a command that only looks around. Keys lie in the configuration directory and in what is
// hidden in the user's home.
bool may_read_secrets(std::string_view command, const Shell& shell,
                      const std::filesystem::path& config_dir);

// Those of the settings, of the stores and of the environment.
std::vector<std::string> known_secrets(const app::AppRuntime& runtime);

}  // namespace ravo::agent
