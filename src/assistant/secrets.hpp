// The user's keys are no business of the model's.
//
// Keys that are known are masked in the output of every command. That is enough for the settings,
// as long as their lines are printed whole. What may read other files with keys, or keys in pieces,
// waits for a go-ahead, though it changes nothing.
#pragma once

#include "app/runtime.hpp"
#include "assistant/shell_run.hpp"

namespace ravo::assistant {

// For a command that only looks around. Keys lie in the configuration directory and in what is
// hidden in the user's home.
bool may_read_secrets(std::string_view command, const Shell& shell,
                      const std::filesystem::path& config_dir);

// Those of the settings, of the stores and of the environment.
std::vector<std::string> known_secrets(const app::AppRuntime& runtime);

}  // namespace ravo::assistant
