// Anthropic Messages requests for upstreams that only speak Chat Completions.
//
// Nothing but a body that is no JSON is refused; what Chat Completions has no place for is left
// out.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// The Chat body for `upstream_model`. The default applies when the client set no limit.
core::Result<std::string> anthropic_to_openai_with_default(
    std::string_view body, std::string_view upstream_model,
    std::optional<std::uint64_t> default_max_tokens);

// Whether a request body, in any of the three protocols, asks for an event stream.
bool request_wants_stream(std::string_view body);

}  // namespace ravo::protocol
