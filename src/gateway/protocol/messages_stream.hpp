// Converts the event stream of a Chat Completions upstream to Anthropic Messages, while it arrives.
//
//     MessagesStream stream(model);
//     while (piece = next piece of the upstream) send(stream.feed(piece));
//     send(stream.finish());
//
// When the upstream breaks off, the stream to the client must break off, too. Otherwise the client
// would think that half an answer is the whole one.
//
// Content blocks are numbered in the order in which they open. Thoughts and text may be open at the
// same time. A tool call closes both, so text after a call begins a new block.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/token_usage.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/messages_request.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {

class MessagesStream {
public:
    // `model` is the model's name for the client.
    explicit MessagesStream(std::string model, MessagesTools tools = {});

    // Returns the events that these bytes complete, ready to send. Often there are none.
    std::string feed(std::string_view bytes);
    // Returns the last events when the upstream has ended. Fails when it has ended too early.
    core::Result<std::string> finish();

private:
    struct ToolCallStreamState : StreamedToolCall {
        std::optional<std::uint32_t> block;  // empty until it is open
    };

    std::string handle_openai_line(std::string_view line);
    std::string message_start_event();
    std::string content_events(const json::value* choice);
    std::string tool_call_events(const json::value& fragment);
    std::string open_tool_block(std::uint64_t number, ToolCallStreamState& call, std::size_t held);
    std::string close_text_block_if_open();
    std::string close_open_blocks();
    std::string end_message();
    std::string error_event(std::string_view upstream_error);

    std::string message_id_;
    std::string model_;
    MessagesTools tools_;
    SseLineParser lines_;

    std::uint32_t next_block_ = 0;
    std::optional<std::uint32_t> text_block_;
    std::optional<std::uint32_t> thinking_block_;
    std::vector<std::uint32_t> tool_blocks_;  // the open ones, in order
    std::map<std::uint64_t, ToolCallStreamState> tool_calls_;
    ToolCallNumbering numbering_;

    core::TokenUsage usage_;             // as reported; both counts are 0 without a report
    std::uint64_t text_characters_ = 0;  // counts as the usage when none is reported
    bool started_ = false;
    std::string finish_reason_;  // from the upstream; only the usage may follow it
    bool finished_ = false;
};

}  // namespace ravo::protocol
