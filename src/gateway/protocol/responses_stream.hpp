// Converts the event stream of a Chat Completions upstream to Responses, while it arrives.
//
//     ResponsesStream stream(model, clock);
//     send(stream.start());
//     stream.offer(tools);
//     while (piece = next piece of the upstream) send(stream.feed(piece));
//     send(stream.finish());
//
// An item is a part of the thoughts, a part of the message or a call. Only one item is open at a
// time: when any item ends, some clients think that it is the one that began last. Words for a
// later item wait until it is open.
//
// The response is completed or failed, as the upstream says. When the upstream breaks off, the
// stream to the client must break off, too. Agents then ask again. They would think that half an
// answer is whole if it was called completed.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

class ResponsesStream {
public:
    // `model` is the model's name for the client.
    ResponsesStream(std::string model, const core::Clock& clock, ResponseIds ids = ResponseIds());

    // Returns the events that open the response. They can be sent before the upstream has said a
    // word.
    std::string start();
    // Sets the tools that the model may call, as they were declared to the upstream.
    void offer(ChatToolMeta tools) { tools_ = std::move(tools); }
    // Call this when the following bytes are events of Responses. They continue this response.
    void expect_responses() { is_native_ = true; }
    // Returns the events that these bytes complete, ready to send. Often there are none.
    std::string feed(std::string_view bytes);
    // Returns the last events when the upstream has ended. Fails when it has ended too early.
    core::Result<std::string> finish();
    // Returns the events that close a response without an answer. `error` says why there is none.
    std::string fail(json::object error);

    // Returns what the upstream has reported so far, never the estimate that the client sees. Both
    // counts are 0 without a report.
    const core::TokenUsage& usage() const { return usage_; }

private:
    // Thoughts, a part of the message or a call.
    struct Item {
        enum class Kind { Thoughts, Message, Call };
        Kind kind;
        std::string text{};       // for thoughts and messages
        StreamedToolCall call{};  // for calls

        // What the client already knows of this item.
        std::optional<std::uint32_t> index{};  // empty until the item is open
        bool is_closed = false;
        std::size_t told = 0;  // length of the words that were sent

        bool says_nothing = false;  // a message that only has blanks so far, after the calls

        const std::string& words() const { return kind == Kind::Call ? call.arguments : text; }
    };

    void read(std::string_view data);
    void pass_on(std::string_view data);
    void read_choice(const json::value& choice);
    void read_tool_call(const json::value& fragment);

    // These functions end the stream.
    void end();
    void fail_whole(std::string_view reason);
    bool is_too_long() const;
    void complete();
    core::TokenUsage shown_usage() const;
    void name_the_nameless();
    void promote_reasoning();
    void run_written_commands();

    void add(Item::Kind kind, std::string_view words);

    // Writes the events that are ready. With `all_said`, writes all events that are left.
    void tell_items(bool all_said = false);
    void open(Item& item);
    void tell(const Item& item, std::string_view words);
    void close(Item& item);

    // Both set the event's number. `send_next` uses the last number plus one. `send` uses the next
    // free number, which may repeat the last one.
    void send(json::object event);
    void send_next(json::object event);
    json::object envelope(std::string_view status) const;
    std::string take_events();
    void report_unreadable() const;
    void report() const;

    const ResponseIds ids_;
    const std::int64_t created_at_;
    const std::string model_;
    ChatToolMeta tools_;
    SseLineParser lines_;
    std::string events_;  // not returned yet

    std::vector<Item> items_;                     // in the order in which they began
    std::size_t current_ = 0;                     // the first item that is not closed
    std::map<std::uint64_t, std::size_t> calls_;  // places in `items_`, by the upstream's number
    std::string text_;                            // text of the whole message
    std::string reasoning_;                       // all thoughts
    json::array output_;                          // the closed items, as the client knows them
    ToolCallNumbering numbering_;
    core::TokenUsage usage_;

    std::uint32_t sequence_number_ = 1;
    std::uint32_t next_output_index_ = 0;
    std::string finish_reason_;
    bool finished_ = false;  // after this, only the usage may follow
    bool is_native_ = false;

    std::vector<std::string> samples_;  // what the upstream sent, to explain an empty answer
    std::uint64_t unreadable_ = 0;      // number of events that could not be read
    core::Error first_unreadable_;      // the first such event, and why it could not be read
};

}  // namespace ravo::protocol
