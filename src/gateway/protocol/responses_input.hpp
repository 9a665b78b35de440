// The items of a Responses `input` as Chat messages.
#pragma once

#include <optional>

#include "core/json.hpp"

namespace ravo::protocol {

// Every item becomes one message, also one of a kind that nobody has heard of; a few have no place
// in a Chat and become none. Tool calls keep the client's names (tool_history.hpp).
std::optional<json::value> normalize_response_item(const json::value& item);

}  // namespace ravo::protocol
