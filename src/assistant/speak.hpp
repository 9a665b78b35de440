// The model's part of a turn. Starts the gateway if needed, tells the model where it works, and
// runs the loop of the model's commands.
#pragma once

#include "app/runtime.hpp"
#include "assistant/step_loop.hpp"

namespace ravo::assistant {

struct SpeakTask {
    MePlace place;
    std::vector<MeMessage> messages;     // the user's newest message comes last
    std::string mark;                    // of the chat
    std::optional<MePending> confirmed;  // runs first; waits again if it can't be started
    bool zh = true;
    MeAuthMode mode = MeAuthMode::Ask;
    StopSwitch stop;
    bool in_window = true;
};

// Fails only when there is no working directory. All other failures are told in the reply.
core::Result<LoopResult> speak(app::AppRuntime& runtime, ProgressSink& progress,
                               const SpeakTask& task);

}  // namespace ravo::assistant
