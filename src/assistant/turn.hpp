// One turn with the assistant: from the user's message to the assistant's answer.
//
// The user's message is stored at once. Then the model works, for one turn at a time. Meanwhile the
// user can read, clear or cut the chat, or go to another place. The answer is stored in the chat of
// its question, if the question is still there.
#pragma once

#include <variant>

#include "app/runtime.hpp"
#include "assistant/confirmation.hpp"
#include "assistant/places.hpp"
#include "assistant/progress.hpp"

namespace ravo::assistant {

struct Send {
    std::string message;
    std::vector<MeImage> images;
    // The command that waits on the user's screen, or an empty text. The pages know it.
    std::optional<std::string> shown = {};
};
struct Confirm {
    std::optional<std::string> command = {};  // the one that the user saw; others keep waiting
};
struct Dismiss {};
using Turn = std::variant<Send, Confirm, Dismiss>;

struct TurnSettings {
    bool zh = true;
    MeAuthMode mode = MeAuthMode::Ask;
    std::stop_token ending = {};  // stops the turn, as stop_turns() does
    std::string terminal = {};    // where the user speaks; empty for the window
};

// Returns when the model and its commands are done, so call it on a separate thread.
core::Result<MeView> turn(app::AppRuntime& runtime, ProgressSink& progress, Turn turn,
                          const TurnSettings& settings);

// Ends every turn that runs or waits now.
void stop_turns();

}  // namespace ravo::assistant
