// Runs the assistant's commands, and keeps of their output what a model can read.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>

#include "assistant/session.hpp"
#include "core/environment.hpp"

namespace ravo::assistant {

struct ShellLimits {
    std::chrono::milliseconds time = std::chrono::seconds(60);
    std::size_t output = 12000;  // characters
};

struct Shell {
    std::filesystem::path directory;  // created when it is missing
    core::Environment environment;
    ShellLimits limits = {};
    std::vector<std::string> secrets = {};  // masked in what a command prints
    bool for_model = true;                  // false: the user's own command, with all it prints
};

// What commands get of the user's environment: no folder that they work in is to decide which
// program a word means, or which repository git takes it for.
core::Environment shell_environment(core::Environment environment);

// What models see in place of a secret: the ends of a key, nothing of what is shorter.
std::string masked_for_model(std::string_view secret);
// Masks these, and passwords in addresses.
std::string without_secrets(std::string text, const std::vector<std::string>& secrets);

// Waits for the end of a command, or for `stop` to become true. Failures stand in the output of the
// step, where the model reads them.
MeStep run_shell(const Shell& shell, std::string command, std::string note,
                 const std::function<bool()>& stop = {});

// A text that is too long keeps its beginning and its end, with a note in between.
struct PrunedText {
    std::string text;
    bool truncated = false;
};
PrunedText prune_shell_output(std::string_view text, std::size_t limit);

}  // namespace ravo::assistant
