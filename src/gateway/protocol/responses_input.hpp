// Converts the items of a Responses `input` to Chat messages.
#pragma once

#include <optional>
#include <string>

#include "core/json.hpp"

namespace ravo::protocol {

// Items of unknown types become messages, too. Empty for the few that have no place in a chat. Tool
// calls keep the client's names (tool_history.hpp).
std::optional<json::value> normalize_response_item(const json::value& item);

// The thoughts in a reasoning item. Empty for every other item.
std::string reasoning_item_text(const json::value& item);

// Whether a request names the answer that it continues, but doesn't contain it.
bool leans_on_stored_answer(const json::value& request);

}  // namespace ravo::protocol
