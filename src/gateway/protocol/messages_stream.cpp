/*
 * Turns the lines of an OpenAI-style event stream into Anthropic Messages events and keeps what
 * must be remembered between two pieces of input. A line goes through handle_openai_line, which
 * starts the message once, passes the chunk's choice to content_events and closes the blocks at
 * the finish reason. end_message then writes the stop reason and the usage, on a usage report, on
 * "[DONE]" or in finish. Both end_message and error_event set finished_, which silences whatever
 * comes later, so the client gets one ending at most.
 */
#include "gateway/protocol/messages_stream.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/random.hpp"
#include "core/text.hpp"
#include "gateway/protocol/messages_answer.hpp"

namespace ravo::protocol {
namespace {

using core::find;

std::string block_start(std::uint32_t index, json::object block) {
    return format_sse_data(json::object{
        {"content_block", std::move(block)}, {"index", index}, {"type", "content_block_start"}});
}

std::string block_delta(std::uint32_t index, std::string_view type, std::string_view member,
                        std::string_view text) {
    return format_sse_data(json::object{{"delta", {{member, text}, {"type", type}}},
                                        {"index", index},
                                        {"type", "content_block_delta"}});
}

// A call may begin with the arguments "". Then the start of its block is enough, and no delta is
// sent.
std::string input_delta(std::uint32_t index, std::string_view arguments) {
    if (arguments.empty()) return {};
    return block_delta(index, "input_json_delta", "partial_json", arguments);
}

std::string block_stop(std::uint32_t index) {
    return format_sse_data(json::object{{"index", index}, {"type", "content_block_stop"}});
}

}  // namespace

MessagesStream::MessagesStream(std::string model, MessagesTools tools)
    : message_id_("msg_" + core::new_uuid()), model_(std::move(model)), tools_(std::move(tools)) {}

std::string MessagesStream::feed(std::string_view bytes) {
    std::string events;
    for (const auto& line : lines_.push(bytes)) events += handle_openai_line(line);
    return events;
}

// The last line may lack its line break, so the rest is handled first. After an error event
// finished_ is set, and the result is an empty string, not an Error. A failure here leaves the
// state as it is, so more bytes can be fed and finish can be called again.
core::Result<std::string> MessagesStream::finish() {
    std::string events = handle_openai_line(lines_.take_rest());
    if (!finished_ && finish_reason_.empty()) return core::Error{"上游事件流提前结束"};
    return events += end_message();
}

std::string MessagesStream::handle_openai_line(std::string_view line) {
    const std::string_view data = data_of_line(line);
    if (data == "[DONE]") return end_message();
    const auto chunk = core::parse_json(data);
    if (!chunk) return {};
    const auto usage = core::extract_usage_from_json(*chunk);
    // Reports may come with several chunks, and a later one corrects the earlier: 9 and 3 tokens,
    // then 9 and 8, end as 9 and 8.
    if (usage) usage_.correct(*usage);
    if (finished_) return {};

    // This comes before the start of the message, so an error in the first chunk gives the error
    // event alone.
    if (const auto error = upstream_error(*chunk)) {
        core::log::warning("upstream SSE returned error JSON", {{"error", *error}});
        return error_event(*error);
    }

    std::string events;
    if (!started_) events = message_start_event() + format_sse_data(json::object{{"type", "ping"}});
    if (finish_reason_.empty()) {
        const json::value* choice = first_choice(*chunk);
        events += content_events(choice);
        // Too many tool calls end the stream inside content_events. Closing blocks now would put
        // events after the error.
        if (finished_) return events;
        if (const auto reason = finish_reason(choice)) {
            // From here on content is ignored. The blocks close at once, but the message stays
            // open until the usage or the end arrives.
            finish_reason_ = *reason;
            events += close_open_blocks();
        }
    }
    // Upstreams report the usage after the finish reason. The client expects it in the event that
    // ends the message.
    if (!finish_reason_.empty() && usage) events += end_message();
    return events;
}

std::string MessagesStream::message_start_event() {
    started_ = true;
    return format_sse_data(json::object{
        {"message",
         {{"content", json::array()},
          {"id", message_id_},
          {"model", model_},
          {"role", "assistant"},
          {"stop_reason", nullptr},
          {"stop_sequence", nullptr},
          {"type", "message"},
          {"usage", {{"input_tokens", 0}, {"output_tokens", 0}}}}},
        {"type", "message_start"},
    });
}

std::string MessagesStream::content_events(const json::value* choice) {
    std::string events;
    const auto thinking = reasoning_text(delta_of(choice, next_block_ == 0));
    if (!thinking.empty()) {
        if (!thinking_block_) {
            thinking_block_ = next_block_++;
            events += block_start(*thinking_block_,
                                  {{"signature", ""}, {"thinking", ""}, {"type", "thinking"}});
        }
        events += block_delta(*thinking_block_, "thinking_delta", "thinking", thinking);
    }
    // Thoughts, text and calls each have their own test for "nothing so far". When one chunk holds
    // a whole answer, its thoughts have already raised next_block_ to 1, and the text must still
    // be read.
    const json::value* said = delta_of(choice, text_characters_ == 0);
    if (const auto text = said_text(said); !text.empty()) {
        if (!text_block_) {
            text_block_ = next_block_++;
            events += block_start(*text_block_, {{"text", ""}, {"type", "text"}});
        }
        text_characters_ += core::count_characters(text);
        events += block_delta(*text_block_, "text_delta", "text", text);
    }
    const json::value* called = delta_of(choice, tool_calls_.empty());
    if (const auto* fragments = core::as_array(find(called, "tool_calls")))
        for (const auto& fragment : *fragments) events += tool_call_events(fragment);
    return events;
}

std::string MessagesStream::tool_call_events(const json::value& fragment) {
    if (finished_) return {};
    const auto number = numbering_.number_of(fragment);
    if (!number) return error_event(kTooManyToolCalls);
    ToolCallStreamState& call = tool_calls_[*number];
    // Taken before the fragment is added, so that it separates old arguments from new. If {"a"
    // came without a name and :1} comes with it, held is 4: open_tool_block sends the first four
    // characters, and the delta below sends the rest.
    const std::size_t held = call.arguments.size();
    call.add(fragment);

    std::string events;
    // A block's name can't be changed later, so the block only opens when the name is known.
    if (!call.block && !call.name.empty()) events = open_tool_block(*number, call, held);
    if (call.block)
        events += input_delta(*call.block, std::string_view(call.arguments).substr(held));
    return events;
}

// `held` is the length of the arguments that arrived before.
std::string MessagesStream::open_tool_block(std::uint64_t number, ToolCallStreamState& call,
                                            std::size_t held) {
    // The open text and thoughts must stop before the call's block starts.
    std::string events = close_text_block_if_open();
    call.block = next_block_++;
    // The block stays open until close_open_blocks, because fragments of several calls can
    // alternate.
    tool_blocks_.push_back(*call.block);
    events += block_start(*call.block, {{"id", tools_.ids.take(call.shown_id(number))},
                                        {"input", json::object()},
                                        {"name", tools_.restore_name(call.shown_name())},
                                        {"type", "tool_use"}});
    return events += input_delta(*call.block, std::string_view(call.arguments).substr(0, held));
}

std::string MessagesStream::close_text_block_if_open() {
    std::string events;
    for (auto* block : {&text_block_, &thinking_block_}) {
        if (*block) events += block_stop(**block);
        block->reset();
    }
    return events;
}

// Calls that never got a name open here with all their arguments, under the name that shown_name
// gives. Calls that are not even known by then are dropped. Clearing tool_blocks_ lets end_message
// call this again after the finish reason without a second stop.
std::string MessagesStream::close_open_blocks() {
    std::string events;
    for (auto& [number, call] : tool_calls_)
        if (!call.block && call.is_known())
            events += open_tool_block(number, call, call.arguments.size());
    events += close_text_block_if_open();
    for (const auto block : tool_blocks_) events += block_stop(block);
    tool_blocks_.clear();
    return events;
}

std::string MessagesStream::end_message() {
    if (finished_) return {};
    // Without a finish reason, the upstream may have ended inside a call.
    for (const auto& [number, call] : tool_calls_) {
        // With a finish reason such as "length", cut-off arguments are passed on, since the stop
        // reason tells the client about them.
        if (!finish_reason_.empty() || !call.is_cut_off()) continue;
        core::log::warning("upstream SSE ended inside a tool call", {{"tool", call.name}});
        return error_event("上游在工具调用中途中断");
    }
    finished_ = true;
    std::string events;
    if (!started_) events = message_start_event();
    events += close_open_blocks();

    // Without a reported output count the characters of the text stand in: "Hel" and "lo" give 5.
    if (usage_.output == 0) usage_.output = text_characters_;
    json::object usage = messages_usage(usage_);
    // An unknown input count is left out, so the 0 from message_start stands.
    if (usage_.input == 0) usage.erase("input_tokens");
    // Only a call whose block was opened counts, as the client has not seen the others.
    const bool calls_tool = std::any_of(tool_calls_.begin(), tool_calls_.end(),
                                        [](const auto& call) { return call.second.block; });
    events += format_sse_data(json::object{
        {"delta",
         {{"stop_reason", messages_stop_reason(finish_reason_, calls_tool)},
          {"stop_sequence", nullptr}}},
        {"type", "message_delta"},
        {"usage", std::move(usage)},
    });
    return events += format_sse_data(json::object{{"type", "message_stop"}});
}

// Neither closes the open blocks nor sends message_stop, so the client can't take the answer for a
// complete one.
std::string MessagesStream::error_event(std::string_view upstream_error) {
    finished_ = true;
    return "event: error\ndata: " + messages_error_body(upstream_error) + "\n\n";
}

}  // namespace ravo::protocol
