// Upstreams that speak Chat Completions disagree on a few members, and say so by refusing. So do
// those that speak Messages.
//
// A request is first written as most of them take it. A refusal that names a member which could be
// written another way is reason to try that.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "gateway/protocol/request_body.hpp"

namespace ravo::protocol {

// How one upstream wants its requests.
struct ChatWay {
    // What becomes of the thoughts that led to a tool call, when the call is replayed.
    enum class Thoughts {
        Elsewhere,  // they stand in the text or nowhere
        WithCalls,  // they go back beside the call, in `reasoning_content`
        Demanded    // a call without any is refused, so it gets a blank
    };
    Thoughts thoughts = Thoughts::Elsewhere;
    bool max_completion_tokens = false;  // in place of `max_tokens`
    bool as_messages = false;            // the upstream only speaks Messages
    // At most one system message, which comes first; no `developer`; turns that alternate.
    bool plain_roles = false;
    std::set<std::string_view> unwanted{};  // members that can be left out
    // The highest limit that the upstream takes, in tokens. With 0, it sets the limit itself.
    std::optional<std::uint64_t> highest_limit = std::nullopt;

    bool operator==(const ChatWay&) const = default;
    bool keeps_thoughts() const { return thoughts != Thoughts::Elsewhere; }
};

// The other ways that a refusal gives reason to try, the likeliest first; often none.
std::vector<ChatWay> ways_after(const ChatWay& refused, std::string_view refusal);

// Brings a Chat body that is otherwise complete into this form.
void write_chat_way(RequestEdit& body, const ChatWay& way);

}  // namespace ravo::protocol
