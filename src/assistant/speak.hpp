// The model's part of a turn: the gateway is reached, the model is told where it is, and the loop
// of its commands runs.
#pragma once

#include "app/runtime.hpp"
#include "assistant/step_loop.hpp"

namespace ravo::assistant {

struct SpeakTask {
    MePlace place;
    std::vector<MeMessage> messages;     // ends with what the user wants now
    std::optional<MePending> confirmed;  // runs first; when it can't be started, it waits on
    bool zh = true;
    MeAuthMode mode = MeAuthMode::Ask;
    StopSwitch stop;
};

// Fails only when there is no place to work in: everything else is told in the reply.
core::Result<LoopResult> speak(app::AppRuntime& runtime, ProgressSink& progress,
                               const SpeakTask& task);

}  // namespace ravo::assistant
