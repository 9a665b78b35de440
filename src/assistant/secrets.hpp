// Keeps the user's keys from the model.
//
// Known keys are masked in the output of every command. For the settings that is enough, as long as
// their lines are printed whole. A command waits for a go-ahead when it may read other files with
// keys, or print only a piece of a key. It waits even though it changes nothing.
#pragma once

#include "app/runtime.hpp"
#include "assistant/shell_run.hpp"

namespace ravo::assistant {

// Returns whether the command may show secrets that can't be masked. Only for commands that change
// nothing. Secrets lie in the configuration directory, in hidden files and folders of the user's
// home, and in files that usually hold secrets.
bool may_read_secrets(std::string_view command, const Shell& shell,
                      const std::filesystem::path& config_dir);

// Returns the keys in the settings and the stores, and the secrets in the environment.
std::vector<std::string> known_secrets(const app::AppRuntime& runtime);

}  // namespace ravo::assistant
