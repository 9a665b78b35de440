// The event stream of a Chat Completions upstream, turned into the Responses events that the client
// expects, while it arrives.
//
//     ResponsesStream stream(model, clock);
//     send(stream.start());
//     stream.offer(tools);
//     while (piece = next piece of the upstream) send(stream.feed(piece));
//     send(stream.finish());  // or fail(reason), when the upstream broke off
//
// However the upstream ends, the client gets exactly one closing event: its answer completed, with
// a word about the interruption if there was one, or failed when there is nothing to keep.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

class ResponsesStream {
public:
    // `model` is the name under which the client knows the model.
    ResponsesStream(std::string model, const core::Clock& clock);

    // The events that open the response. They can go out before the upstream has said a word.
    std::string start();
    // The tools that the model may call, as the upstream was told of them.
    void offer(ChatToolMeta tools) { tools_ = std::move(tools); }
    // The events that these bytes complete, ready to send; often none.
    std::string feed(std::string_view bytes);
    std::string finish();
    std::string fail(std::string_view reason);

    // What the upstream reported so far, never the estimate that the client is shown; both counts
    // are 0 without a report.
    const core::TokenUsage& usage() const { return usage_; }

private:
    struct ToolCallAccum : StreamedToolCall {
        std::uint64_t number = 0;  // the upstream's
        std::uint32_t output_index = 0;
        bool added = false;                // announced to the client
        std::vector<std::string> pending;  // arguments that wait for the announcement
    };

    void read(std::string_view data);
    void read_choice(const json::value& choice);
    void read_tool_call(const json::value& fragment);

    // How the stream ends.
    void end();
    void break_off(std::string_view reason);
    void fail_whole(std::string_view reason);
    bool is_too_long() const;
    void complete();
    core::TokenUsage shown_usage() const;
    void name_the_nameless();
    void promote_reasoning();
    void run_written_commands();
    json::array close_items();

    // Single events. Most are numbered one above the last; those that open or close an item take
    // the number that is next, which may be that of the event before.
    void send(json::object event);
    void send_next(json::object event);
    void open_reasoning();
    void reasoning_delta(std::string_view text);
    void open_message();
    void text_delta(std::string_view text);
    void announce(ToolCallAccum& call);
    json::object envelope(std::string_view status) const;
    std::string take_events();
    void report_unreadable() const;
    void report() const;

    const ResponseIds ids_;
    const std::int64_t created_at_;
    const std::string model_;
    ChatToolMeta tools_;
    SseLineParser lines_;
    std::string events_;  // not handed out yet

    std::string text_;
    std::string reasoning_;
    std::vector<ToolCallAccum> calls_;  // in the order of their first words
    ToolCallNumbering numbering_;
    core::TokenUsage usage_;

    std::uint32_t sequence_number_ = 1;
    std::uint32_t next_output_index_ = 0;
    std::optional<std::uint32_t> message_index_;  // once the item is open
    std::optional<std::uint32_t> reasoning_index_;
    bool has_finish_reason_ = false;
    bool finished_ = false;  // from here on, only the usage may still follow

    std::vector<std::string> samples_;  // of what came, to explain an empty answer
    std::uint64_t unreadable_ = 0;      // events
    core::Error first_unreadable_;      // why, and what it said
};

}  // namespace ravo::protocol
