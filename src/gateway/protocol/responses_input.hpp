// Converts the items of a Responses `input` to Chat messages.
#pragma once

#include <optional>
#include <string>

#include "core/json.hpp"

namespace ravo::protocol {

// Returns an item as a Chat message, even if its type is unknown. Returns nothing for the few items
// that have no place in a chat. Tool calls keep the client's names (tool_history.hpp).
std::optional<json::value> normalize_response_item(const json::value& item);

// Returns the thoughts in a reasoning item, or an empty text for every other item.
std::string reasoning_item_text(const json::value& item);

// Whether a request only names the answer that it continues, and doesn't contain it.
bool leans_on_stored_answer(const json::value& request);

}  // namespace ravo::protocol
