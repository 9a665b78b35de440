// Reads answers of Chat Completions upstreams, whole or streamed.
//
// Upstreams differ in what they leave out, repeat or give another name. These functions hide the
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

// Returns what a chunk adds to the answer. Some upstreams write it into `message` instead of
// `delta`, or next to an empty `delta`. In the chunk with the finish reason, `message` repeats the
// whole answer. So there it only counts when `nothing_yet` is true.
const json::value* delta_of(const json::value* choice, bool nothing_yet);

// Returns nothing while the answer goes on. Some upstreams write "" or "null" until its end.
std::optional<std::string_view> finish_reason(const json::value* choice);

// Returns the text of a member, or an empty text when there is none.
std::string text_of(const json::value* holder, std::string_view member);

// Returns a text, or the joined texts of a list. Returns an empty text for any other value.
std::string content_value_to_text(const json::value* content);

// Returns the content of a message or delta. If the model declines to answer, returns its refusal.
std::string said_text(const json::value* message);

// Returns the model's thoughts in a message or delta. Often there are none.
std::string_view reasoning_text(const json::value* message);

// Whether a call has no arguments. Models then write an empty text or null.
bool are_no_arguments(std::string_view arguments);

// Finds the end of a JSON object that arrives in pieces. If the whole text was read again with each
// piece, a long object would take minutes.
class ObjectEnd {
public:
    void push(std::string_view piece);
    bool is_reached() const { return has_begun_ && depth_ == 0; }

private:
    int depth_ = 0;
    bool has_begun_ = false;
    bool is_in_text_ = false;
    bool is_escaped_ = false;  // the next character of the text
};

// A tool call of a streamed answer, as far as it has arrived.
struct StreamedToolCall {
    std::string id;
    std::string name;
    std::string arguments;
    ObjectEnd end_of_arguments{};

    void add(const json::value& fragment);

    // Returns false when there is neither an id nor a name. Some upstreams send such fragments
    // although there is no call.
    bool is_known() const { return !id.empty() || !name.empty(); }
    // The id and the name for the client. They replace what the upstream left out.
    std::string shown_id(std::uint64_t number) const;
    std::string_view shown_name() const { return name.empty() ? "tool" : std::string_view(name); }

    // Whether the arguments end before their JSON is complete. Agents must not run such a call.
    bool is_cut_off() const;
};

// Finds the tool call to which the next fragment of a streamed answer belongs.
//
// Most upstreams number the calls with `index`. Without `index`, a new id begins a new call. When
// all calls have the same number, a new call begins if the arguments are complete and another name
// follows.
class ToolCallNumbering {
public:
    // Returns nothing when there are too many calls.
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

// Returns the error message that an upstream sent instead of an answer or a chunk.
std::optional<std::string> upstream_error(const json::value& answer);

}  // namespace ravo::protocol
