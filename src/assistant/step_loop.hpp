// The main loop of a turn. The model is asked, its command runs, and the model is asked again,
// until it has an answer for the user.
//
// The loop blocks its thread. Commands and model calls run one after the other.
#pragma once

#include <functional>

#include "assistant/confirmation.hpp"
#include "assistant/gateway_call.hpp"
#include "assistant/shell_run.hpp"

namespace ravo::assistant {

struct LoopLimits {
    std::size_t max_steps = 12;  // commands, also those that check written files
    std::size_t max_nudges = 2;  // in a row, after replies that can't be used
};

struct LoopTask {
    Shell shell;
    std::filesystem::path config_dir = {};
    std::string system_prompt = {};
    std::vector<MeMessage> messages = {};  // the user's newest message comes last
    std::string mark = {};                 // see mark.hpp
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
    std::optional<MePending> pending;  // the command that waits for the user's go-ahead
};

// What the assistant says when it was stopped.
std::string stop_line(bool zh);

LoopResult run_loop(const LoopTask& task, ProgressSink& progress);

}  // namespace ravo::assistant
