// How long an upstream asks us to wait before the next request. Vendors say this in many ways.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "net/http.hpp"

namespace ravo::policy {

// Returns the value for `retry-after` of a refusal that only has a vendor's own header for it.
// Returns an empty text when it has none.
std::string vendors_retry_after(const net::Headers& headers, const core::Clock& clock);

// `header` is the value of `retry-after`: seconds or a date. It comes before the words of the body.
std::optional<std::chrono::nanoseconds> retry_after_hint(std::string_view header,
                                                         std::string_view body,
                                                         const core::Clock& clock);

}  // namespace ravo::policy
