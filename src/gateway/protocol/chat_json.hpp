// What the conversions read in answers of Chat Completions upstreams, whole or streamed.
//
// Upstreams agree on little more than the shape: what one leaves out, writes twice or calls by
// another name is settled here, once for all three protocols.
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

// What a chunk adds to the answer. Some upstreams write `message` in place of `delta`, or beside
// one that says nothing. Beside the finish reason it is the whole answer, of which only those parts
// count that `nothing_yet` came of before.
const json::value* delta_of(const json::value* choice, bool nothing_yet);

// Nothing while the answer goes on, which some upstreams write as "" or "null".
std::optional<std::string_view> finish_reason(const json::value* choice);

// A text, or the texts of a list (bare or in parts) without anything between them; empty for all
// else.
std::string content_value_to_text(const json::value* content);

// What a message or a delta says: its content or, when the model declines to answer, its refusal.
std::string said_text(const json::value* message);

// What a message or a delta tells of the model's thoughts; empty when it tells none.
std::string_view reasoning_text(const json::value* message);

// A tool without parameters may be called without a word, or with a null.
bool are_no_arguments(std::string_view arguments);

// A tool call of a streamed answer, as far as it has come.
struct StreamedToolCall {
    std::string id;
    std::string name;
    std::string arguments;

    void add(const json::value& fragment);

    // A call that is never named can't be told from noise.
    bool is_known() const { return !id.empty() || !name.empty(); }
    // What clients see, with a stand-in for what the upstream left out.
    std::string shown_id(std::uint64_t number) const;
    std::string_view shown_name() const { return name.empty() ? "tool" : std::string_view(name); }

    // Whether the arguments end before their JSON does. Agents must not run such a call.
    bool is_cut_off() const;
};

// Tells which tool call of a streamed answer the next fragment belongs to. Upstreams number them
// by `index`; where one doesn't, another id begins another call. Some give all calls the same
// number, with or without ids: then a call ends where its arguments are whole and a name follows.
class ToolCallNumbering {
public:
    // Nothing when there are more calls than a model could mean.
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

// The message of an error that an upstream sent in place of an answer or of a chunk.
std::optional<std::string> upstream_error(const json::value& answer);

}  // namespace ravo::protocol
