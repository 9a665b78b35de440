// Writes the schemas of tools in the few words that all vendors know.
//
// Vendors read schemas differently. One refuses members that it doesn't know, another a type beside
// `anyOf`. One refused schema ends every request of an agent, because it always sends all its
// tools.
#pragma once

#include "core/json.hpp"

namespace ravo::protocol {

// Returns a schema that only has types, descriptions, members and texts to choose from. Some values
// that the old schema forbids are then allowed.
json::object plain_schema(const json::value& schema);

// Returns tools of Chat Completions, Messages or Responses with plain schemas.
json::value with_plain_schemas(const json::array& tools);

}  // namespace ravo::protocol
