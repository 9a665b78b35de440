// Anthropic Messages requests for upstreams that only speak Chat Completions.
//
// Nothing is refused; what Chat Completions has no place for is left out.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// The Chat body for `upstream_model`. The default applies when the client set no limit.
json::object anthropic_to_openai_with_default(const json::value& request,
                                              std::string_view upstream_model,
                                              std::optional<std::uint64_t> default_max_tokens);

}  // namespace ravo::protocol
