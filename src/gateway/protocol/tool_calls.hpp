// Tells whether a model called a tool.
//
// Some models answer in plain text when the client expects a tool call. The gateway can then ask
// again before the client sees the answer.
#pragma once

#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {

// Whether a request of any protocol declares tools. False for a body that is no JSON object.
bool request_declares_tools(const json::value& request);

// Returns the first of `choices` in a Chat Completions answer or event, or null when there is none.
const json::value* first_choice(const json::value& answer);

// Whether this is a whole Chat Completions answer without a tool call.
bool assistant_text_omits_tools(const json::value& answer);

// Watches a Chat Completions stream for its first tool call.
class ToolCallWatch {
public:
    // Returns true as soon as the bytes so far contain a tool call.
    bool push(std::string_view bytes);
    // Call this at the end, because some upstreams don't end their last line.
    bool finish() { return push("\n"); }

private:
    SseLineParser lines_;
    std::size_t looked_at_ = 0;  // length of the incomplete line when it was last searched
    bool seen_ = false;
};

}  // namespace ravo::protocol
