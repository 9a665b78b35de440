// How long an upstream asks us to wait before the next request. Vendors say this in many ways.
#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "core/clock.hpp"
#include "net/http.hpp"

namespace ravo::policy {

// Returns nothing when the refusal names no time. The headers come before the words of the body.
std::optional<std::chrono::nanoseconds> named_pause(int status, const net::Headers& headers,
                                                    std::string_view body,
                                                    const core::Clock& clock);

}  // namespace ravo::policy
