#include "gateway/protocol/responses_stream.hpp"

#include <algorithm>
#include <utility>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/command_mode.hpp"
#include "gateway/protocol/notice.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/token_estimate.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;
namespace log = core::log;

// For the user, and for the model that reads the conversation later.
constexpr std::string_view kInterrupted = "小ra提示：上游在回复中途断开";

constexpr std::size_t kMostSamples = 5;
constexpr std::size_t kLongestSample = 500;

std::string sample_of(std::string_view data) {
    const std::string_view sample = core::first_characters(data, kLongestSample);
    return std::string(sample) + (sample.size() < data.size() ? "..." : "");
}

}  // namespace

ResponsesStream::ResponsesStream(std::string model, const core::Clock& clock)
    : ids_(new_ids(clock)),
      created_at_(core::unix_seconds(clock.utc())),
      model_(std::move(model)) {}

std::string ResponsesStream::start() {
    for (const char* type : {"response.created", "response.in_progress"})
        send({{"response", envelope("in_progress")}, {"type", type}});
    return take_events();
}

std::string ResponsesStream::feed(std::string_view bytes) {
    for (const auto& line : lines_.push(bytes)) read(data_of_line(line));
    return take_events();
}

std::string ResponsesStream::finish() {
    read(data_of_line(lines_.take_rest()));
    report_unreadable();
    end();
    report();
    return take_events();
}

std::string ResponsesStream::fail(std::string_view reason) {
    if (has_finish_reason_) return finish();  // nothing was lost
    report_unreadable();
    break_off(reason);
    return take_events();
}

void ResponsesStream::read(std::string_view data) {
    if (data.empty()) return;
    if (data == "[DONE]") return end();
    if (samples_.size() < kMostSamples) samples_.push_back(sample_of(data));
    const auto chunk = core::parse_json(data);
    if (!chunk) {
        if (unreadable_++ == 0)
            first_unreadable_ = {chunk.error().message, core::first_characters(data, 120)};
        return;
    }
    if (const auto usage = core::extract_usage_from_json(*chunk)) usage_ = *usage;
    if (finished_) return;
    if (const auto error = upstream_error(*chunk)) {
        log::warning("upstream SSE returned error JSON", {{"error", *error}});
        return break_off(*error);
    }
    if (const auto* choice = first_choice(*chunk)) read_choice(*choice);
}

void ResponsesStream::read_choice(const json::value& choice) {
    has_finish_reason_ |= finish_reason(&choice).has_value();
    const auto part = [&](bool nothing_yet) {
        const auto* delta = delta_of(&choice, nothing_yet);
        return delta ? delta : &choice;
    };
    if (const auto* fragments = core::as_array(find(part(calls_.empty()), "tool_calls")))
        for (const auto& fragment : *fragments) read_tool_call(fragment);
    if (finished_) return;

    if (const auto reasoning = reasoning_text(part(reasoning_.empty())); !reasoning.empty()) {
        reasoning_ += reasoning;
        reasoning_delta(reasoning);
    }

    const auto* said = part(text_.empty());
    std::string text = said_text(said);
    if (text.empty()) text = as_text(find(said, "text")).value_or("");
    if (!text.empty()) {
        text_ += text;
        text_delta(text);
    }
}

void ResponsesStream::read_tool_call(const json::value& fragment) {
    if (finished_) return;
    const auto number = numbering_.number_of(fragment);
    if (!number) {
        calls_.clear();  // nobody means to run them
        return break_off(kTooManyToolCalls);
    }
    auto call = std::find_if(calls_.begin(), calls_.end(),
                             [&](const auto& known) { return known.number == *number; });
    if (call == calls_.end()) {
        call = calls_.emplace(calls_.end());
        call->number = *number;
        call->output_index = next_output_index_++;
    }
    const std::size_t known = call->arguments.size();
    call->add(fragment);
    if (call->id.empty()) call->id = "call_" + ids_.response + "_" + std::to_string(*number);
    if (call->arguments.size() > known) call->pending.push_back(call->arguments.substr(known));
    if (!call->name.empty()) announce(*call);
}

void ResponsesStream::end() {
    if (finished_) return;
    // Relays say [DONE] even when their own upstream broke off.
    const auto is_cut = [](const auto& call) { return call.is_cut_off(); };
    if (!has_finish_reason_ && std::any_of(calls_.begin(), calls_.end(), is_cut))
        return break_off("上游在工具调用中途中断");
    if (is_too_long()) return fail_whole("上游回复过长");
    if (!text_.empty() || !reasoning_.empty() || !calls_.empty()) return complete();
    log::warning("上游流式响应为空（无正文/工具/推理），降级为 Responses failed");
    break_off("上游返回空流式响应（无正文/工具/推理）");
}

void ResponsesStream::break_off(std::string_view reason) {
    if (finished_) return;
    const bool says_nothing = text_.empty() && reasoning_.empty() && calls_.empty();
    if (says_nothing || is_too_long()) return fail_whole(reason);
    log::warning("上游流中途断开，收成 completed", {{"error", reason}});
    // The client would run half a call as if it were whole.
    std::erase_if(calls_, [](const ToolCallAccum& call) {
        if (core::parse_json(call.arguments)) return false;
        log::warning("dropped a tool call that the upstream left unfinished",
                     {{"call_id", call.id}});
        return true;
    });
    if (!core::contains(text_, kInterrupted)) {
        if (!text_.empty()) text_ += '\n';
        text_ += kInterrupted;
        text_.append("。").append(kForAgents);
    }
    complete();
}

void ResponsesStream::fail_whole(std::string_view reason) {
    json::object failed = envelope("failed");
    failed["error"] = responses_error(reason);
    failed.erase("output");
    send({{"response", std::move(failed)}, {"type", "response.failed"}});
    events_ += "data: [DONE]\n\n";
    finished_ = true;
}

// The events that complete a response repeat everything that was said, several times.
bool ResponsesStream::is_too_long() const {
    std::size_t said = text_.size() + reasoning_.size();
    for (const auto& call : calls_) said += call.arguments.size();
    return said > kLongestLine;
}

void ResponsesStream::complete() {
    const json::object usage = responses_usage(shown_usage());
    name_the_nameless();
    // What the model only thought of doing is no command.
    if (calls_.empty() && text_.empty())
        promote_reasoning();
    else if (calls_.empty() && tools_.command_mode)
        run_written_commands();
    json::object response = envelope("completed");
    response["output"] = close_items();
    response["usage"] = usage;
    send({{"response", std::move(response)}, {"type", "response.completed"}, {"usage", usage}});
    events_ += "data: [DONE]\n\n";
    finished_ = true;
}

core::TokenUsage ResponsesStream::shown_usage() const {
    core::TokenUsage usage = usage_;
    if (usage.output > 0) return usage;
    std::string produced = text_ + reasoning_;
    for (const auto& call : calls_) produced += call.name + call.arguments;
    if (produced.empty()) return usage;
    usage.output = estimate_output_tokens(produced);
    usage.estimated = usage.input == 0;
    return usage;
}

// Some upstreams never name the tool they call. It can only be guessed when there is one that
// models find hard to name: a custom tool, or one under a changed name.
void ResponsesStream::name_the_nameless() {
    std::vector<std::string_view> candidates;
    for (const auto& [upstream_name, tool] : tools_.tools)
        if (tool.kind == ToolKind::Custom || upstream_name != tool.client.name)
            candidates.push_back(upstream_name);
    const std::string_view fallback = candidates.size() == 1 ? candidates.front() : "unknown_tool";
    for (auto& call : calls_) {
        if (!call.name.empty()) continue;
        log::warning("上游流式工具调用始终未提供 name，使用兜底工具名并补齐事件",
                     {{"call_id", call.id}, {"fallback", fallback}});
        call.name = fallback;
        announce(call);
    }
}

void ResponsesStream::promote_reasoning() {
    log::warning(
        "codex stream: upstream only returned reasoning_content; promoting to output_text as "
        "fallback",
        {{"reasoning_len", reasoning_.size()}});
    text_ = reasoning_;
    text_delta(text_);
}

void ResponsesStream::run_written_commands() {
    auto output = materialize_command_mode_output(text_, ids_.response, tools_);
    // What the client has seen can't be taken back: the notice tells why there is markup in it.
    if (!message_index_)
        text_delta(output.text);
    else if (!core::contains(text_, kCommandModeNotice))
        text_delta("\n" + std::string(kCommandModeNotice));
    text_ = std::move(output.text);
    for (auto& written : output.calls) {
        ToolCallAccum call;
        static_cast<StreamedToolCall&>(call) = std::move(written);
        call.output_index = next_output_index_++;
        call.pending = {call.arguments};
        announce(call);
        calls_.push_back(std::move(call));
    }
}

json::array ResponsesStream::close_items() {
    json::array output;
    const auto close = [&](std::uint32_t output_index, json::object item) {
        send({{"item", item},
              {"output_index", output_index},
              {"type", "response.output_item.done"}});
        output.push_back(std::move(item));
    };
    if (!reasoning_.empty()) {
        json::object item = reasoning_item(ids_.reasoning, reasoning_);
        send({{"item_id", ids_.reasoning},
              {"output_index", *reasoning_index_},
              {"summary_index", 0},
              {"text", reasoning_},
              {"type", "response.reasoning_summary_text.done"}});
        send({{"item_id", ids_.reasoning},
              {"output_index", *reasoning_index_},
              {"part", item["summary"].at(0)},
              {"summary_index", 0},
              {"type", "response.reasoning_summary_part.done"}});
        close(*reasoning_index_, std::move(item));
    }
    if (!text_.empty()) {
        open_message();
        json::object item = message_item(ids_.message, text_);
        send({{"content_index", 0},
              {"item_id", ids_.message},
              {"output_index", *message_index_},
              {"text", text_},
              {"type", "response.output_text.done"}});
        send({{"content_index", 0},
              {"item_id", ids_.message},
              {"output_index", *message_index_},
              {"part", item["content"].at(0)},
              {"type", "response.content_part.done"}});
        close(*message_index_, std::move(item));
    }
    for (const auto& call : calls_) {
        json::object item = tool_item(call, tools_);
        const auto tell_words = [&](const char* words, const char* type) {
            send({{words, item[words]},
                  {"item_id", item["id"]},
                  {"output_index", call.output_index},
                  {"type", type}});
        };
        const ToolKind kind = tool_kind(call.name, tools_);
        if (kind == ToolKind::Function)
            tell_words("arguments", "response.function_call_arguments.done");
        if (kind == ToolKind::Custom) tell_words("input", "response.custom_tool_call_input.done");
        close(call.output_index, std::move(item));
    }
    return output;
}

void ResponsesStream::send(json::object event) {
    event["sequence_number"] = sequence_number_++;
    events_ += format_sse_data(event);
}

void ResponsesStream::send_next(json::object event) {
    event["sequence_number"] = ++sequence_number_;
    events_ += format_sse_data(event);
}

void ResponsesStream::open_reasoning() {
    if (reasoning_index_) return;
    reasoning_index_ = next_output_index_++;
    send({{"item", {{"id", ids_.reasoning}, {"summary", json::array()}, {"type", "reasoning"}}},
          {"output_index", *reasoning_index_},
          {"type", "response.output_item.added"}});
    send({{"item_id", ids_.reasoning},
          {"output_index", *reasoning_index_},
          {"part", {{"text", ""}, {"type", "summary_text"}}},
          {"summary_index", 0},
          {"type", "response.reasoning_summary_part.added"}});
}

void ResponsesStream::reasoning_delta(std::string_view text) {
    open_reasoning();
    send_next({{"delta", text},
               {"item_id", ids_.reasoning},
               {"output_index", *reasoning_index_},
               {"summary_index", 0},
               {"type", "response.reasoning_summary_text.delta"}});
}

void ResponsesStream::open_message() {
    if (message_index_) return;
    message_index_ = next_output_index_++;
    send({{"item",
           {{"content", json::array()},
            {"id", ids_.message},
            {"role", "assistant"},
            {"status", "in_progress"},
            {"type", "message"}}},
          {"output_index", *message_index_},
          {"type", "response.output_item.added"}});
    send({{"content_index", 0},
          {"item_id", ids_.message},
          {"output_index", *message_index_},
          {"part", text_part("")},
          {"type", "response.content_part.added"}});
}

void ResponsesStream::text_delta(std::string_view text) {
    open_message();
    send_next({{"content_index", 0},
               {"delta", text},
               {"item_id", ids_.message},
               {"output_index", *message_index_},
               {"type", "response.output_text.delta"}});
}

// Tells the client of a call, or of its latest arguments. Only functions take them piece by piece.
void ResponsesStream::announce(ToolCallAccum& call) {
    if (!call.added) {
        call.added = true;
        send_next({{"item", tool_item_shell(call, tools_)},
                   {"output_index", call.output_index},
                   {"type", "response.output_item.added"}});
    }
    if (tool_kind(call.name, tools_) == ToolKind::Function)
        for (const auto& piece : call.pending)
            send_next({{"delta", piece},
                       {"item_id", "fc_" + call.id},
                       {"output_index", call.output_index},
                       {"type", "response.function_call_arguments.delta"}});
    call.pending.clear();
}

json::object ResponsesStream::envelope(std::string_view status) const {
    return {{"created_at", created_at_}, {"id", ids_.response},     {"model", model_},
            {"object", "response"},      {"output", json::array()}, {"status", status}};
}

std::string ResponsesStream::take_events() {
    return std::exchange(events_, {});
}

void ResponsesStream::report_unreadable() const {
    if (unreadable_ == 0) return;
    log::warning("跳过无法解析的上游 SSE 分片", {{"count", unreadable_},
                                                 {"error", first_unreadable_.message},
                                                 {"payload", first_unreadable_.causes[0]}});
}

void ResponsesStream::report() const {
    const core::TokenUsage usage = shown_usage();
    if (!text_.empty() || !calls_.empty())
        log::info("codex responses stream completed", {{"content_len", text_.size()},
                                                       {"reasoning_len", reasoning_.size()},
                                                       {"tool_calls", calls_.size()},
                                                       {"input_tokens", usage.input},
                                                       {"output_tokens", usage.output},
                                                       {"usage_estimated", usage.estimated}});
    else
        log::warning(
            "codex chat stream: no content/tool_calls (reasoning may have been promoted); check "
            "upstream",
            {{"reasoning_len", reasoning_.size()},
             {"input_tokens", usage.input},
             {"output_tokens", usage.output},
             {"usage_estimated", usage.estimated},
             {"samples", core::join(samples_, "\n")}});
}

}  // namespace ravo::protocol
