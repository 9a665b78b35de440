// Whether a coding agent asks for a summary that will replace its conversation.
#pragma once

#include "core/json.hpp"

namespace ravo::protocol {

// `request` may be in any protocol.
bool asks_for_summary(const json::value& request);

}  // namespace ravo::protocol
