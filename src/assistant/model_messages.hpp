// Writes the messages of a request to the model.
#pragma once

#include <string>
#include <vector>

#include "assistant/session.hpp"
#include "core/json.hpp"

namespace ravo::assistant {

// Returns the messages of a request: the system prompt, the newest part of the history that fits,
// the commands that ran in this turn, and reminders for the model (`nudges`). The first message
// after the system prompt is the user's. Then user and assistant take turns, because some vendors
// refuse any other order. Commands that ran are shown with the mark, so that the model learns it.
json::array model_messages(std::string_view system_prompt, const std::vector<MeMessage>& messages,
                           const std::vector<MeStep>& steps, const std::vector<std::string>& nudges,
                           std::string_view mark, bool zh);

// Returns the user's last message that is more than a yes or a no.
std::string newest_request(const std::vector<MeMessage>& messages);

}  // namespace ravo::assistant
