// The heart of a turn: the model answers, its commands run, and it is asked again, until there is
// an answer for the user.
//
// Blocks its thread: commands and model calls follow one another.
#pragma once

#include <functional>

#include "assistant/confirmation.hpp"
#include "assistant/gateway_call.hpp"
#include "assistant/shell_run.hpp"

namespace ravo::assistant {

struct LoopLimits {
    std::size_t max_steps = 12;  // commands, with those that check what was written
    std::size_t max_nudges = 2;  // in a row, for replies that are of no use
};

struct LoopTask {
    Shell shell;
    std::filesystem::path config_dir = {};
    std::string system_prompt = {};
    std::vector<MeMessage> messages = {};  // ends with what the user wants now
    bool zh = true;
    MeAuthMode mode = MeAuthMode::Ask;
    std::optional<MePending> confirmed = {};  // runs before the model is asked
    std::function<core::Result<std::string>(json::array messages)> ask_model = {};
    StopSwitch stop;
    LoopLimits limits = {};
};

struct LoopResult {
    std::string reply;
    std::vector<MeStep> steps;
    std::optional<MePending> pending;  // waits for the user's go-ahead
};

// What the assistant says when it was stopped.
std::string stop_line(bool zh);

LoopResult run_loop(const LoopTask& task, ProgressSink& progress);

}  // namespace ravo::assistant
