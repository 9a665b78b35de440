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

// How many tokens a model can read and write together.
struct Window {
    std::uint64_t tokens = 0;
    // The tokens of one request, as the upstream counted them and as we estimate them. Later
    // requests are estimated in the same proportion.
    std::uint64_t counted = 1;
    std::uint64_t estimated = 1;

    bool operator==(const Window&) const = default;
};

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
    // Ids of calls have nine letters or digits, and the model speaks between the results of tools
    // and the next words of the user.
    bool as_mistral = false;
    bool signed_calls = false;                         // Gemini 3 refuses calls without signature
    std::set<std::string_view> unknown{};              // members that the upstream doesn't know
    std::set<std::string_view> unknown_in_messages{};  // the same for those of a message or a call
    bool knows_adaptive_thinking = true;
    bool knows_schemas = true;                                  // in `response_format`
    std::optional<std::uint64_t> highest_limit = std::nullopt;  // of an answer, in tokens
    std::optional<Window> window = std::nullopt;
    Pictures pictures = Pictures::All;

    // For the refused request alone: the upstream refused a value, and others may send a better
    // one.
    std::set<std::string_view> left_out{};
    bool without_limit = false;

    bool operator==(const Dialect&) const = default;
    bool keeps_thoughts() const { return thoughts != Thoughts::Elsewhere; }
};

// What the upstream at this host is known to want.
Dialect dialect_of_host(std::string_view host);

// The dialects to try after this error message, the likeliest first; often none. `sent` is the
// refused request.
std::vector<Dialect> dialects_after(const Dialect& refused, std::string_view refusal,
                                    const json::value& sent = {});

// The part of a dialect that worked which also holds for later requests.
Dialect lasting_part(const Dialect& worked, const Dialect& known);

// Rewrites a complete body. One that was `converted` to Chat Completions may still have pictures in
// the results of tools, which are moved.
void apply_dialect(RequestEdit& body, const Dialect& dialect, bool converted = false);

}  // namespace ravo::protocol
