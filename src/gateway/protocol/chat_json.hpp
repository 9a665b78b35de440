// Reads answers of Chat Completions upstreams, whole or streamed.
//
// Upstreams differ in what they leave out, repeat or call by another name. These functions hide the
// differences from the conversions to all three protocols.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/tool_calls.hpp"

namespace ravo::protocol {

// What a chunk adds to the answer. Some upstreams write `message` in place of `delta`, or beside an
// empty one. Beside the finish reason, `message` repeats the whole answer: it counts only for a
// part of which `nothing_yet` has come.
const json::value* delta_of(const json::value* choice, bool nothing_yet);

// Empty while the answer goes on. Some upstreams then write "" or "null".
std::optional<std::string_view> finish_reason(const json::value* choice);

// A text, or the joined texts of a list. Empty for any other value.
std::string content_value_to_text(const json::value* content);

// The content of a message or delta or, when the model declines to answer, its refusal.
std::string said_text(const json::value* message);

// The model's thoughts in a message or delta; often empty.
std::string_view reasoning_text(const json::value* message);

// Models call tools without parameters with an empty text or with null.
bool are_no_arguments(std::string_view arguments);

// A tool call of a streamed answer, as far as it has come.
struct StreamedToolCall {
    std::string id;
    std::string name;
    std::string arguments;

    void add(const json::value& fragment);

    // False when there is neither id nor name: some upstreams send such fragments for no call.
    bool is_known() const { return !id.empty() || !name.empty(); }
    // What clients see. Where the upstream left it out, a substitute.
    std::string shown_id(std::uint64_t number) const;
    std::string_view shown_name() const { return name.empty() ? "tool" : std::string_view(name); }

    // Whether the arguments end before their JSON does. Agents must not run such a call.
    bool is_cut_off() const;
};

// Finds the tool call to which the next fragment of a streamed answer belongs.
//
// Most upstreams number the calls by `index`. Without `index`, another id begins another call. When
// all calls have the same number, a call ends once its arguments are complete and a name follows.
class ToolCallNumbering {
public:
    // Empty when there are too many calls.
    std::optional<std::uint64_t> number_of(const json::value& fragment);

private:
    struct Numbered {
        std::uint64_t number = 0;
        StreamedToolCall call;
    };
    std::uint64_t index_ = 0;
    std::map<std::uint64_t, Numbered> latest_;  // by the upstream's index
    std::set<std::uint64_t> taken_;
};

inline constexpr std::string_view kTooManyToolCalls = "上游的工具调用过多";

// The error message that an upstream sent in place of an answer or a chunk.
std::optional<std::string> upstream_error(const json::value& answer);

}  // namespace ravo::protocol
