// One turn with the assistant: from what the user does to the answer that they get.
//
// What the user does is stored at once. Then the model works, one turn after the other, and
// meanwhile the chat may be read, cleared, cut and left for another place; the answer is filed
// where its question still stands.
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
};
struct Confirm {
    std::optional<std::string> command = {};  // that was seen; another one waits on
};
struct Dismiss {};
using Turn = std::variant<Send, Confirm, Dismiss>;

struct TurnSettings {
    bool zh = true;
    MeAuthMode mode = MeAuthMode::Ask;
    std::stop_token ending = {};  // stops it, as stop_turns() does
};

// Returns when the model and its commands are done: call it on a thread of its own.
core::Result<MeView> turn(app::AppRuntime& runtime, ProgressSink& progress, Turn turn,
                          const TurnSettings& settings);

// Ends every turn that runs or waits now.
void stop_turns();

}  // namespace ravo::assistant
