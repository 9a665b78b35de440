// The items of a Responses `input` as Chat messages.
#pragma once

#include <optional>
#include <string>

#include "core/json.hpp"

namespace ravo::protocol {

// Every item becomes one message, also one of a kind that nobody has heard of; a few have no place
// in a Chat and become none. Tool calls keep the client's names (tool_history.hpp).
std::optional<json::value> normalize_response_item(const json::value& item);

// What a reasoning item tells of the model's thoughts; empty for every other item.
std::string reasoning_item_text(const json::value& item);

// Whether a request continues an answer by its id alone: its input holds none that came before.
bool leans_on_stored_answer(const json::value& request);

}  // namespace ravo::protocol
