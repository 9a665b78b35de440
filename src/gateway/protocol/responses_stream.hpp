// Converts the event stream of a Chat Completions upstream to Responses, while it arrives.
//
//     ResponsesStream stream(model, clock);
//     send(stream.start());
//     stream.offer(tools);
//     while (piece = next piece of the upstream) send(stream.feed(piece));
//     send(stream.finish());
//
// An item is a part of the thoughts, a part of the message or a call. Only one item is open at a
// time, because some clients, when an item ends, take it for the one that began last. Words for a
// later item wait until it is open.
//
// A response that the upstream completed is completed, one that it reports as failed is failed.
// When the upstream breaks off, so must the stream to the client: agents then ask again, and take
// half an answer that is called completed for the whole.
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
    // `model` is the name under which the client knows the model.
    ResponsesStream(std::string model, const core::Clock& clock, ResponseIds ids = ResponseIds());

    // The events that open the response. They can go out before the upstream has said a word.
    std::string start();
    // The tools that the model may call, as the upstream was told of them.
    void offer(ChatToolMeta tools) { tools_ = std::move(tools); }
    // Call it when the bytes that follow are events of Responses. They continue this response.
    void expect_responses() { is_native_ = true; }
    // The events that these bytes complete, ready to send; often none.
    std::string feed(std::string_view bytes);
    // The events still due when the upstream has ended. Fails when that was too early.
    core::Result<std::string> finish();
    // Closes a response that gets no answer; `error` tells why.
    std::string fail(json::object error);

    // What the upstream reported so far, never the estimate that the client is shown; both counts
    // are 0 without a report.
    const core::TokenUsage& usage() const { return usage_; }

private:
    // Thoughts, a part of the message or a call.
    struct Item {
        enum class Kind { Thoughts, Message, Call };
        Kind kind;
        std::string text{};       // of thoughts or a message
        StreamedToolCall call{};  // of a call

        // What the client knows.
        std::optional<std::uint32_t> index{};  // once the item is open
        bool is_closed = false;
        std::size_t told = 0;  // of its words

        std::size_t half = 0;  // a call's length when it was found to be unfinished

        const std::string& words() const { return kind == Kind::Call ? call.arguments : text; }
    };

    void read(std::string_view data);
    void pass_on(std::string_view data);
    void read_choice(const json::value& choice);
    void read_tool_call(const json::value& fragment);

    // How the stream ends.
    void end();
    void fail_whole(std::string_view reason);
    bool is_too_long() const;
    void complete();
    core::TokenUsage shown_usage() const;
    void name_the_nameless();
    void promote_reasoning();
    void run_written_commands();

    void add(Item::Kind kind, std::string_view words);

    // Writes the events that can be written by now; with `all_said`, all that are left.
    void tell_items(bool all_said = false);
    static bool is_whole(Item& item);
    bool follows_call(const Item& item) const;
    void open(Item& item);
    void tell(const Item& item, std::string_view words);
    void close(Item& item);

    // The number of an event is one above the last (`send_next`) or the next free one (`send`),
    // which may repeat the last.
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
    std::string events_;  // not handed out yet

    std::vector<Item> items_;                     // in the order of their first words
    std::size_t current_ = 0;                     // the first that is not closed
    std::map<std::uint64_t, std::size_t> calls_;  // their items, by the upstream's number
    std::string text_;                            // of the whole message
    std::string reasoning_;                       // all thoughts
    json::array output_;                          // the closed items, as the client knows them
    ToolCallNumbering numbering_;
    core::TokenUsage usage_;

    std::uint32_t sequence_number_ = 1;
    std::uint32_t next_output_index_ = 0;
    bool has_finish_reason_ = false;
    bool finished_ = false;  // from here on, only the usage may still follow
    bool is_native_ = false;

    std::vector<std::string> samples_;  // of what came, to explain an empty answer
    std::uint64_t unreadable_ = 0;      // events
    core::Error first_unreadable_;      // why, and what it said
};

}  // namespace ravo::protocol
