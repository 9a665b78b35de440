// Anthropic Messages requests for upstreams that only speak Chat Completions.
//
// Nothing is refused; what Chat Completions has no place for is left out.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// The Chat body for `upstream_model`. The default applies when the client set no limit.
json::object anthropic_to_openai_with_default(const json::value& request,
                                              std::string_view upstream_model,
                                              std::optional<std::uint64_t> default_max_tokens);

// The tools whose names are too long for Chat Completions: the names that they have there, and the
// client's own. The way back needs them.
using LongToolNames = std::map<std::string, std::string, std::less<>>;
LongToolNames long_tool_names(const json::value& request);
std::string_view client_tool_name(std::string_view upstream_name, const LongToolNames& long_names);

}  // namespace ravo::protocol
