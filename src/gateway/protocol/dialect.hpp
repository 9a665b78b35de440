// How one upstream wants requests written where upstreams disagree.
//
// A request is first written as most upstreams take it. When one refuses it, the error message
// often names a member, and the dialects that fit the message are tried.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "gateway/protocol/pictures.hpp"
#include "gateway/protocol/request_body.hpp"

namespace ravo::protocol {

struct Dialect {
    // What becomes of the thoughts that led to a tool call, when the call is replayed.
    enum class Thoughts {
        Elsewhere,  // in the text, or left out
        WithCalls,  // beside the call, in `reasoning_content`
        Demanded    // the same; a call without thoughts gets a blank
    };
    Thoughts thoughts = Thoughts::Elsewhere;
    bool max_completion_tokens = false;  // in place of `max_tokens`
    bool as_messages = false;            // the upstream only speaks Messages
    // At most one system message, which comes first; no `developer`; turns that alternate.
    bool plain_roles = false;
    std::set<std::string_view> unknown{};  // members that the upstream doesn't know
    bool knows_adaptive_thinking = true;
    std::optional<std::uint64_t> highest_limit = std::nullopt;  // of an answer, in tokens
    Pictures pictures = Pictures::All;

    // For the refused request alone: the upstream refused a value, and others may send a better
    // one.
    std::set<std::string_view> left_out{};
    bool without_limit = false;

    bool operator==(const Dialect&) const = default;
    bool keeps_thoughts() const { return thoughts != Thoughts::Elsewhere; }
};

// The dialects to try after this error message, the likeliest first; often none.
std::vector<Dialect> dialects_after(const Dialect& refused, std::string_view refusal);

// The part of a dialect that worked which also holds for later requests.
Dialect lasting_part(const Dialect& worked, const Dialect& known);

// Rewrites a complete body. One that was `converted` to Chat Completions may still have pictures in
// the results of tools, which are moved.
void apply_dialect(RequestEdit& body, const Dialect& dialect, bool converted = false);

}  // namespace ravo::protocol
