#include "gateway/protocol/chat_answer.hpp"

#include <utility>

#include "core/text.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/messages_forms.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;

constexpr std::size_t kLongestName = 500;  // every chunk repeats the id and the model

json::value chat_finish_reason(const json::value* stop_reason) {
    const auto reason = as_text(stop_reason).value_or("");
    if (reason == "tool_use") return "tool_calls";
    if (reason == "max_tokens" || reason == "model_context_window_exceeded") return "length";
    return reason == "refusal" ? "content_filter" : "stop";
}

json::object chat_usage(const json::value& answer) {
    const auto usage = core::extract_usage_from_json(answer).value_or(core::TokenUsage{});
    return {{"completion_tokens", usage.output},
            {"prompt_tokens", usage.input},
            {"prompt_tokens_details", {{"cached_tokens", usage.cached}}},
            {"total_tokens", usage.input + usage.output}};
}

json::object call_head(const json::value& block) {
    return {
        {"id", as_text(find(&block, "id")).value_or("")},
        {"type", "function"},
        {"function", {{"arguments", ""}, {"name", as_text(find(&block, "name")).value_or("")}}}};
}

}  // namespace

core::Result<std::string> messages_json_to_chat_body(std::string_view answer,
                                                     const core::Clock& clock) {
    const auto message = core::parse_json(answer);
    if (!message) return message.error();
    const auto* blocks = core::as_array(find(&*message, "content"));
    if (!blocks)
        return core::Error{
            as_text(find(&*message, "error", "message")).value_or("上游返回错误响应")};

    std::string text, thoughts;
    json::array calls;
    for (const auto& block : *blocks) {
        const auto type = as_text(find(&block, "type"));
        text += type == "text" ? as_text(find(&block, "text")).value_or("") : "";
        thoughts += type == "thinking" ? as_text(find(&block, "thinking")).value_or("") : "";
        if (type != "tool_use") continue;
        json::object call = call_head(block);
        const json::value* input = find(&block, "input");
        call["function"].get_object()["arguments"] = input ? core::write_compact(*input) : "{}";
        calls.push_back(std::move(call));
    }
    json::object said{{"content", nullptr}, {"role", "assistant"}};
    if (!text.empty() || calls.empty()) said["content"] = text;
    if (!thoughts.empty()) said["reasoning_content"] = thoughts;
    if (!calls.empty()) said["tool_calls"] = std::move(calls);

    return core::write_sorted(json::object{
        {"choices", json::array{json::object{
                        {"finish_reason", chat_finish_reason(find(&*message, "stop_reason"))},
                        {"index", 0},
                        {"message", std::move(said)}}}},
        {"created", core::unix_seconds(clock.utc())},
        {"id", as_text(find(&*message, "id")).value_or("chatcmpl-ravo")},
        {"model", as_text(find(&*message, "model")).value_or("")},
        {"object", "chat.completion"},
        {"usage", chat_usage(*message)}});
}

ChatStream::ChatStream(const core::Clock& clock)
    : chunk_{{"created", core::unix_seconds(clock.utc())},
             {"id", "chatcmpl-ravo"},
             {"model", ""},
             {"object", "chat.completion.chunk"}} {}

std::string ChatStream::feed(std::string_view bytes) {
    for (const auto& line : lines_.push(bytes))
        if (const auto event = core::parse_json(data_of_line(line)); event && !ended_) read(*event);
    return std::exchange(chunks_, {});
}

core::Result<std::string> ChatStream::finish() {
    std::string last = feed("\n");
    if (!ended_ && !has_finish_reason_) return core::Error{"上游事件流提前结束"};
    if (!ended_) end();
    return last + std::exchange(chunks_, {});
}

void ChatStream::read(const json::value& event) {
    const auto type = as_text(find(&event, "type")).value_or("");
    const std::uint64_t block = core::as_count(find(&event, "index")).value_or(0);
    for (const auto* usage : {find(&event, "message", "usage"), find(&event, "usage")})
        add_usage(usage_, usage);

    if (type == "message_start") {
        for (const char* member : {"id", "model"})
            if (const auto text = as_text(find(&event, "message", member)))
                chunk_[member] = core::first_characters(*text, kLongestName);
        tell({{"content", ""}, {"role", "assistant"}});
    } else if (type == "content_block_start") {
        begin_block(event);
    } else if (type == "content_block_delta") {
        read_delta(find(&event, "delta"), block);
    } else if (type == "content_block_stop") {
        if (const auto call = calls_.find(block);
            call != calls_.end() && !call->second.has_arguments)
            tell_arguments(block, "{}");
    } else if (type == "message_delta") {
        const auto* reason = find(&event, "delta", "stop_reason");
        if (!as_text(reason) || std::exchange(has_finish_reason_, true)) return;
        tell({}, chat_finish_reason(reason));
    } else if (type == "message_stop") {
        end();
    } else if (type == "error") {
        const json::value* error = find(&event, "error");
        chunks_ += format_sse_data(json::object{{"error", error ? *error : json::value("error")}});
        ended_ = true;
    }
}

// Some upstreams send the beginning of a block's text together with the start of the block.
void ChatStream::begin_block(const json::value& event) {
    const json::value* block = find(&event, "content_block");
    const std::uint64_t number = core::as_count(find(&event, "index")).value_or(0);
    if (as_text(find(block, "type")) != "tool_use") return read_delta(block, number);
    tell_call(calls_[number] = {calls_.size()}, call_head(*block));
    if (const auto* input = core::as_object(find(block, "input")); input && !input->empty())
        tell_arguments(number, core::write_compact(*input));
}

void ChatStream::read_delta(const json::value* delta, std::uint64_t block) {
    if (const auto text = as_text(find(delta, "text")).value_or(""); !text.empty())
        tell({{"content", text}});
    if (const auto text = as_text(find(delta, "thinking")).value_or(""); !text.empty())
        tell({{"reasoning_content", text}});
    tell_arguments(block, as_text(find(delta, "partial_json")).value_or(""));
}

void ChatStream::tell(json::object delta, json::value finish_reason) {
    json::object chunk = chunk_;
    chunk["choices"] = json::array{json::object{
        {"delta", std::move(delta)}, {"finish_reason", std::move(finish_reason)}, {"index", 0}}};
    chunks_ += format_sse_data(chunk);
}

void ChatStream::tell_call(const Call& call, json::object more) {
    more["index"] = call.index;
    tell({{"tool_calls", json::array{std::move(more)}}});
}

void ChatStream::tell_arguments(std::uint64_t block, std::string_view text) {
    const auto call = calls_.find(block);
    if (call == calls_.end() || text.empty()) return;
    call->second.has_arguments = true;
    tell_call(call->second, {{"function", {{"arguments", text}}}});
}

void ChatStream::end() {
    json::object chunk = chunk_;
    chunk["choices"] = json::array();
    chunk["usage"] = chat_usage(json::object{{"usage", usage_}});
    chunks_ += format_sse_data(chunk);
    chunks_ += "data: [DONE]\n\n";
    ended_ = true;
}

}  // namespace ravo::protocol
