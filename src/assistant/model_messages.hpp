// What goes to the model and what comes back, in the words of Chat Completions.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "assistant/session.hpp"
#include "core/json.hpp"

namespace ravo::assistant {

// The system prompt, as much of the newest history as a request may hold, the commands that ran in
// this turn, and what the model is to be reminded of. After the prompt, the user comes first, and
// user and assistant take turns: some vendors refuse any other order.
json::array model_messages(std::string_view system_prompt, const std::vector<MeMessage>& messages,
                           const std::vector<MeStep>& steps, const std::vector<std::string>& nudges,
                           bool zh);

// The text of a whole answer without its thinking; reasoning stands in for a missing one.
std::optional<std::string> reply_text(const json::value& answer);

// What one event of a stream adds. Either may be empty.
std::string extract_stream_delta(const json::value& event);
std::string extract_stream_reasoning_delta(const json::value& event);

// Returns the user's last message that is more than a nod to a command.
std::string newest_request(const std::vector<MeMessage>& messages);

}  // namespace ravo::assistant
