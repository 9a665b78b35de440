#include "gateway/protocol/responses_stream.hpp"

#include <algorithm>
#include <utility>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/command_mode.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/token_estimate.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;
namespace log = core::log;

constexpr std::size_t kMostSamples = 5;
constexpr std::size_t kLongestSample = 500;

std::string sample_of(std::string_view data) {
    const std::string_view sample = core::first_characters(data, kLongestSample);
    return std::string(sample) + (sample.size() < data.size() ? "..." : "");
}

}  // namespace

ResponsesStream::ResponsesStream(std::string model, const core::Clock& clock, ResponseIds ids)
    : ids_(std::move(ids)),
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

core::Result<std::string> ResponsesStream::finish() {
    read(data_of_line(lines_.take_rest()));
    report_unreadable();
    if (!finished_ && finish_reason_.empty()) return core::Error{"上游事件流提前结束"};
    end();
    if (!is_native_) report();
    return take_events();
}

std::string ResponsesStream::fail(json::object error) {
    json::object failed = envelope("failed");
    failed["error"] = std::move(error);
    failed.erase("output");
    send({{"response", std::move(failed)}, {"type", "response.failed"}});
    events_ += "data: [DONE]\n\n";
    finished_ = true;
    return take_events();
}

void ResponsesStream::read(std::string_view data) {
    if (data.empty()) return;
    if (is_native_) return pass_on(data);
    if (data == "[DONE]") return end();
    if (samples_.size() < kMostSamples) samples_.push_back(sample_of(data));
    const auto chunk = core::parse_json(data);
    if (!chunk) {
        if (unreadable_++ == 0)
            first_unreadable_ = {chunk.error().message, core::first_characters(data, 120)};
        return;
    }
    if (const auto usage = core::extract_usage_from_json(*chunk)) usage_.correct(*usage);
    if (finished_) return;
    if (const auto error = upstream_error(*chunk)) {
        log::warning("upstream SSE returned error JSON", {{"error", *error}});
        return fail_whole(*error);
    }
    if (const auto* choice = first_choice(*chunk)) read_choice(*choice);
}

// Passes an event on, unless it would open another response.
void ResponsesStream::pass_on(std::string_view data) {
    constexpr std::string_view kOpening[] = {"response.created", "response.queued",
                                             "response.in_progress"};
    constexpr std::string_view kLast[] = {"response.completed", "response.incomplete",
                                          "response.failed"};
    auto event = core::parse_json(data);
    const auto type = event ? as_text(find(&*event, "type")) : std::nullopt;
    if (!type || finished_ || core::is_one_of(*type, kOpening)) return;
    finished_ = core::is_one_of(*type, kLast);
    json::value* response = core::find(&*event, "response");
    if (auto* whole = response ? response->if_object() : nullptr) {
        (*whole)["id"] = ids_.response();
        (*whole)["model"] = model_;
    }
    send(std::move(event->get_object()));
    if (finished_) events_ += "data: [DONE]\n\n";
}

void ResponsesStream::read_choice(const json::value& choice) {
    if (const auto reason = finish_reason(&choice)) finish_reason_ = *reason;
    const auto part = [&](bool nothing_yet) {
        const auto* delta = delta_of(&choice, nothing_yet);
        return delta ? delta : &choice;
    };
    add(Item::Kind::Thoughts, reasoning_text(part(reasoning_.empty())));
    const auto* said = part(text_.empty());
    const std::string text = said_text(said);
    add(Item::Kind::Message, text.empty() ? as_text(find(said, "text")).value_or("") : text);
    if (const auto* fragments = core::as_array(find(part(calls_.empty()), "tool_calls")))
        for (const auto& fragment : *fragments) read_tool_call(fragment);
    if (!finished_) tell_items();
}

void ResponsesStream::read_tool_call(const json::value& fragment) {
    if (finished_) return;
    const auto number = numbering_.number_of(fragment);
    if (!number) return fail_whole(kTooManyToolCalls);
    if (calls_.emplace(*number, items_.size()).second) items_.push_back({Item::Kind::Call});
    Item& item = items_[calls_[*number]];
    if (item.is_closed) return;
    item.call.add(fragment);
    if (item.call.id.empty()) item.call.id = ids_.call(*number);
}

void ResponsesStream::add(Item::Kind kind, std::string_view words) {
    if (words.empty()) return;
    (kind == Item::Kind::Thoughts ? reasoning_ : text_) += words;
    if (items_.empty() || items_.back().kind != kind) {
        items_.push_back({kind});
        // Some models write a line feed after their calls. This is no message.
        items_.back().says_nothing = kind == Item::Kind::Message && !calls_.empty();
    }
    Item& item = items_.back();
    item.says_nothing = item.says_nothing && core::trim(words).empty();
    item.text += words;
}

void ResponsesStream::end() {
    if (finished_) return;
    // Relays send [DONE] even if their own upstream broke off. Clients would then run half a call.
    const auto is_cut = [](const Item& item) { return !item.is_closed && item.call.is_cut_off(); };
    if (finish_reason_.empty() && std::ranges::any_of(items_, is_cut))
        return fail_whole("上游在工具调用中途中断");
    if (is_too_long()) return fail_whole("上游回复过长");
    if (!items_.empty() || !finish_reason_.empty()) return complete();
    log::warning("上游流式响应为空（无正文/工具/推理），降级为 Responses failed");
    fail_whole("上游返回空流式响应（无正文/工具/推理）");
}

void ResponsesStream::fail_whole(std::string_view reason) {
    log::warning("upstream stream failed", {{"error", reason}});
    events_ = fail(responses_error(reason));
}

// Whether the answer is too long. The events at its end repeat the whole text several times.
bool ResponsesStream::is_too_long() const {
    std::size_t said = 0;
    for (const auto& item : items_) said += item.words().size();
    return said > kLongestLine;
}

void ResponsesStream::complete() {
    const json::object usage = responses_usage(shown_usage());
    name_the_nameless();
    // Commands that are only in the thoughts are not run.
    if (calls_.empty() && text_.empty())
        promote_reasoning();
    else if (calls_.empty() && tools_.command_mode)
        run_written_commands();
    tell_items(true);
    json::object response = envelope("completed");
    set_status(response, finish_reason_, calls_.size(), tools_);
    response["output"] = std::move(output_);
    response["usage"] = usage;
    const std::string type = "response." + std::string(*as_text(&response["status"]));
    send({{"response", std::move(response)}, {"type", type}, {"usage", usage}});
    events_ += "data: [DONE]\n\n";
    finished_ = true;
}

core::TokenUsage ResponsesStream::shown_usage() const {
    core::TokenUsage usage = usage_;
    if (usage.output > 0) return usage;
    std::string produced = text_ + reasoning_;
    for (const auto& item : items_) produced += item.call.name + item.call.arguments;
    if (produced.empty()) return usage;
    usage.output = estimate_output_tokens(produced);
    usage.estimated = usage.input == 0;
    return usage;
}

// Some upstreams don't name the tool that they call. The gateway can guess it when the request has
// only one tool that is hard to name: a custom tool, or one whose name was changed.
void ResponsesStream::name_the_nameless() {
    std::vector<std::string_view> candidates;
    for (const auto& [upstream_name, tool] : tools_.tools)
        if (tool.kind == ToolKind::Custom || upstream_name != tool.client.name)
            candidates.push_back(upstream_name);
    const std::string_view fallback = candidates.size() == 1 ? candidates.front() : "unknown_tool";
    for (const auto& [number, place] : calls_) {
        StreamedToolCall& call = items_[place].call;
        if (!call.name.empty()) continue;
        log::warning("上游流式工具调用始终未提供 name，使用兜底工具名并补齐事件",
                     {{"call_id", call.id}, {"fallback", fallback}});
        call.name = fallback;
    }
}

void ResponsesStream::promote_reasoning() {
    if (reasoning_.empty()) return;
    log::warning(
        "codex stream: upstream only returned reasoning_content; promoting to output_text as "
        "fallback",
        {{"reasoning_len", reasoning_.size()}});
    add(Item::Kind::Message, reasoning_);
}

void ResponsesStream::run_written_commands() {
    auto output = materialize_command_mode_output(text_, ids_.response(), tools_);
    if (items_.back().kind != Item::Kind::Message) items_.push_back({Item::Kind::Message});
    Item& message = items_.back();
    // The client has already seen the markup. The notice explains it.
    if (message.index && !core::contains(text_, kCommandModeNotice))
        tell(message, "\n" + std::string(kCommandModeNotice));
    if (message.index) message.told = output.text.size();
    message.text = std::move(output.text);
    for (auto& call : output.calls) {
        calls_.emplace(calls_.size(), items_.size());
        items_.push_back({Item::Kind::Call, "", std::move(call)});
    }
}

void ResponsesStream::tell_items(bool all_said) {
    for (; current_ < items_.size(); ++current_) {
        Item& item = items_[current_];
        const bool is_last = current_ + 1 == items_.size();
        if (item.is_closed) continue;
        if (!item.index) {
            if (item.says_nothing && (all_said || !is_last)) continue;
            if (item.says_nothing || (item.kind == Item::Kind::Call && item.call.name.empty()))
                return;
            open(item);
        }
        tell(item, std::string_view(item.words()).substr(item.told));
        item.told = item.words().size();
        // Only the end of the answer proves that a call is complete.
        const bool seems_whole =
            item.kind != Item::Kind::Call || item.call.end_of_arguments.is_reached();
        if (!all_said && (is_last || !seems_whole)) return;
        close(item);
    }
}

void ResponsesStream::open(Item& item) {
    const std::uint32_t index = next_output_index_++;
    item.index = index;
    switch (item.kind) {
        case Item::Kind::Thoughts:
            send({{"item",
                   {{"id", ids_.item("rs", index)},
                    {"summary", json::array()},
                    {"type", "reasoning"}}},
                  {"output_index", index},
                  {"type", "response.output_item.added"}});
            return send({{"item_id", ids_.item("rs", index)},
                         {"output_index", index},
                         {"part", {{"text", ""}, {"type", "summary_text"}}},
                         {"summary_index", 0},
                         {"type", "response.reasoning_summary_part.added"}});
        case Item::Kind::Message:
            send({{"item",
                   {{"content", json::array()},
                    {"id", ids_.item("msg", index)},
                    {"role", "assistant"},
                    {"status", "in_progress"},
                    {"type", "message"}}},
                  {"output_index", index},
                  {"type", "response.output_item.added"}});
            return send({{"content_index", 0},
                         {"item_id", ids_.item("msg", index)},
                         {"output_index", index},
                         {"part", text_part("")},
                         {"type", "response.content_part.added"}});
        case Item::Kind::Call:
            return send_next({{"item", tool_item_shell(item.call, tools_, ids_, index)},
                              {"output_index", index},
                              {"type", "response.output_item.added"}});
    }
}

void ResponsesStream::tell(const Item& item, std::string_view words) {
    if (words.empty()) return;
    const std::uint32_t index = *item.index;
    switch (item.kind) {
        case Item::Kind::Thoughts:
            return send_next({{"delta", words},
                              {"item_id", ids_.item("rs", index)},
                              {"output_index", index},
                              {"summary_index", 0},
                              {"type", "response.reasoning_summary_text.delta"}});
        case Item::Kind::Message:
            return send_next({{"content_index", 0},
                              {"delta", words},
                              {"item_id", ids_.item("msg", index)},
                              {"output_index", index},
                              {"type", "response.output_text.delta"}});
        case Item::Kind::Call:
            // Only the arguments of functions are sent in pieces.
            if (tool_kind(item.call.name, tools_) == ToolKind::Function)
                send_next({{"delta", words},
                           {"item_id", ids_.item("fc", index)},
                           {"output_index", index},
                           {"type", "response.function_call_arguments.delta"}});
    }
}

void ResponsesStream::close(Item& item) {
    const std::uint32_t index = *item.index;
    json::object whole;
    const auto tell_end = [&](json::object event) {
        event["item_id"] = whole["id"];
        event["output_index"] = index;
        send(std::move(event));
    };
    switch (item.kind) {
        case Item::Kind::Thoughts:
            whole = reasoning_item(ids_.item("rs", index), item.text);
            tell_end({{"summary_index", 0},
                      {"text", item.text},
                      {"type", "response.reasoning_summary_text.done"}});
            tell_end({{"part", whole["summary"].at(0)},
                      {"summary_index", 0},
                      {"type", "response.reasoning_summary_part.done"}});
            break;
        case Item::Kind::Message:
            whole = message_item(ids_.item("msg", index), item.text);
            tell_end(
                {{"content_index", 0}, {"text", item.text}, {"type", "response.output_text.done"}});
            tell_end({{"content_index", 0},
                      {"part", whole["content"].at(0)},
                      {"type", "response.content_part.done"}});
            break;
        case Item::Kind::Call:
            whole = tool_item(item.call, tools_, ids_, index);
            const ToolKind kind = tool_kind(item.call.name, tools_);
            if (kind == ToolKind::Function)
                tell_end({{"arguments", whole["arguments"]},
                          {"type", "response.function_call_arguments.done"}});
            if (kind == ToolKind::Custom)
                tell_end(
                    {{"input", whole["input"]}, {"type", "response.custom_tool_call_input.done"}});
    }
    send({{"item", whole}, {"output_index", index}, {"type", "response.output_item.done"}});
    output_.push_back(std::move(whole));
    item.is_closed = true;
}

void ResponsesStream::send(json::object event) {
    event["sequence_number"] = sequence_number_++;
    events_ += format_sse_data(event);
}

void ResponsesStream::send_next(json::object event) {
    event["sequence_number"] = ++sequence_number_;
    events_ += format_sse_data(event);
}

json::object ResponsesStream::envelope(std::string_view status) const {
    return {{"created_at", created_at_}, {"id", ids_.response()},   {"model", model_},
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
