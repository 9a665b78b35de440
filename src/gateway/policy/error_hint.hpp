// Turns technical failures into a sentence that tells the user what to check.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo::policy {

// An upstream's error body, short enough for a sentence.
std::string truncate_body(std::string_view body);

// The gateway could not listen there.
std::string format_bind_error(std::string_view host, std::uint16_t port, const core::Error& error);

// An upstream answered with an error status.
std::string classify_http_error(std::uint16_t status, std::string_view body);

// Why an upstream doesn't answer, short enough for a list.
struct BriefFailure {
    std::uint32_t status = 0;  // 0 when nothing came
    std::string reason;
};
// `failure` is what a key remembers of it: "HTTP 429 and the body", or why nothing came. Empty when
// the answer broke off.
BriefFailure failure_in_brief(std::string_view failure);

// An upstream gave no answer at all. `error` comes from net::send and is told apart by its code.
std::string classify_request_error(const core::Error& error);

std::string format_gateway_start_error(const core::Error& error);

}  // namespace ravo::policy
