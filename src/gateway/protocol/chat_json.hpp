// What the conversions read in answers of Chat Completions upstreams, whole or streamed.
//
// Upstreams agree on little more than the shape: what one leaves out, writes twice or calls by
// another name is settled here, once for all three protocols.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// The first of `choices`; null when there is none.
const json::value* first_choice(const json::value& answer);

// What a chunk adds to the answer. An upstream may put a whole `message` into its only chunk, or
// repeat it at the end: it counts when `nothing_yet` came before.
const json::value* delta_of(const json::value* choice, bool nothing_yet);

// Nothing while the answer goes on, which some upstreams write as "" or "null".
std::optional<std::string_view> finish_reason(const json::value* choice);

// A text, or the texts of a list of parts without anything between them; empty for all else.
std::string content_value_to_text(const json::value* content);

// What a message or a delta tells of the model's thoughts; empty when it tells none.
std::string_view reasoning_text(const json::value* message);

// One entry of `tool_calls`, whole or a fragment: what it leaves out is empty.
struct ToolCallPart {
    std::string_view id;
    std::string_view name;
    std::string arguments;  // JSON text, although some upstreams send the object itself
};
ToolCallPart read_tool_call(const json::value& call);

// Tells which tool call of a streamed answer the next fragment belongs to. Upstreams number them
// by `index`; where one doesn't, another id begins another call.
class ToolCallNumbering {
public:
    std::uint64_t number_of(const json::value& fragment);

private:
    std::uint64_t current_ = 0;
    std::string id_;
};

// The message of an error that an upstream sent in place of an answer or of a chunk.
std::optional<std::string> upstream_error(const json::value& answer);

}  // namespace ravo::protocol
