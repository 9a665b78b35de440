#include "gateway/protocol/messages_forms.hpp"

#include <map>

#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;

// A member of a content block that arrives in pieces. Its deltas have the type `type`, and each has
// a piece in its member `piece`.
struct Piecewise {
    std::string_view member, type, piece;
};
constexpr Piecewise kPiecewise[] = {
    {"text", "text_delta", "text"},
    {"thinking", "thinking_delta", "thinking"},
    {"signature", "signature_delta", "signature"},
    {"input", "input_json_delta", "partial_json"},
};

std::string block_events(std::size_t index, const json::value& block) {
    json::value begun = block;
    std::string deltas;
    for (const auto& [member, type, piece] : kPiecewise) {
        json::value* value = find(&begun, member);
        const bool is_json = member == "input";
        if (!value || !(is_json || value->is_string())) continue;
        const json::value told = is_json ? json::value(core::write_compact(*value)) : *value;
        *value = is_json ? json::value(json::object()) : json::value("");
        deltas += format_sse_data({{"type", "content_block_delta"},
                                   {"index", index},
                                   {"delta", {{"type", type}, {piece, told}}}});
    }
    return format_sse_data({{"type", "content_block_start"},
                            {"index", index},
                            {"content_block", std::move(begun)}}) +
           deltas + format_sse_data({{"type", "content_block_stop"}, {"index", index}});
}

// A content block while its pieces arrive.
struct Block {
    json::object members;
    std::string input;

    void add(const json::value& delta) {
        const auto type = as_text(find(&delta, "type"));
        for (const auto& piecewise : kPiecewise) {
            if (type != piecewise.type) continue;
            const auto piece = as_text(find(&delta, piecewise.piece)).value_or("");
            if (piecewise.member == "input") {
                input += piece;
            } else {
                json::value& text = members[piecewise.member];
                (text.is_string() ? text.get_string() : text.emplace_string()) += piece;
            }
        }
    }
};

}  // namespace

void add_usage(json::object& all, const json::value* usage) {
    const auto* counts = core::as_object(usage);
    if (!counts) return;
    for (const auto& [name, count] : *counts) {
        const bool is_empty = count.is_null() || core::as_count(&count) == 0;
        if (!is_empty || !all.contains(name)) all[name] = count;
    }
}

std::string messages_events(const json::object& answer) {
    json::object begun = answer, delta;
    begun["content"] = json::array();
    for (const char* member : {"stop_reason", "stop_sequence"}) {
        const json::value* value = answer.if_contains(member);
        delta[member] = value ? *value : json::value();
        begun[member] = nullptr;
    }
    json::object end{{"type", "message_delta"}, {"delta", std::move(delta)}};
    if (const auto* tokens = find(answer.if_contains("usage"), "output_tokens"))
        end["usage"] = {{"output_tokens", *tokens}};

    std::string events =
        format_sse_data({{"type", "message_start"}, {"message", std::move(begun)}});
    if (const auto* content = core::as_array(answer.if_contains("content")))
        for (std::size_t i = 0; i < content->size(); ++i) events += block_events(i, (*content)[i]);
    events += format_sse_data(end);
    return events += format_sse_data({{"type", "message_stop"}});
}

core::Result<std::string> replay_messages_answer(std::string_view answer) {
    const auto whole = core::parse_json(answer);
    if (!whole) return whole.error();
    if (!core::as_array(find(&*whole, "content"))) return core::Error{"上游返回错误响应"};
    return messages_events(whole->get_object());
}

core::Result<std::string> collect_messages_stream(std::string_view events) {
    json::object answer;
    std::map<std::uint64_t, Block> blocks;
    bool complete = false;

    SseLineParser parser;
    auto lines = parser.push(events);
    lines.push_back(parser.take_rest());
    for (const auto& line : lines) {
        const auto event = core::parse_json(data_of_line(line));
        if (!event) continue;
        const auto type = as_text(find(&*event, "type"));
        Block& block = blocks[core::as_count(find(&*event, "index")).value_or(0)];
        if (type == "error") return core::Error{"上游返回错误响应"};
        if (type == "message_stop") complete = true;
        if (const auto* message = core::as_object(find(&*event, "message"))) answer = *message;
        if (const auto* begun = core::as_object(find(&*event, "content_block")))
            block.members = *begun;
        const json::value* delta = find(&*event, "delta");
        if (type == "content_block_delta" && delta) block.add(*delta);
        if (type != "message_delta") continue;
        if (const auto* members = core::as_object(delta))
            for (const auto& [key, value] : *members) answer[key] = value;
        if (const json::value* usage = find(&*event, "usage")) {
            json::value& all = answer["usage"];
            if (!all.is_object()) all = json::object();
            add_usage(all.get_object(), usage);
        }
    }
    if (!complete || answer.empty()) return core::Error{"上游事件流没有内容"};

    json::array content;
    for (auto& [index, block] : blocks) {
        if (block.members.empty()) continue;
        if (!block.input.empty()) {
            auto input = core::parse_json(block.input);
            if (!input) return core::Error{"上游在工具调用中途中断"};
            block.members["input"] = std::move(*input);
        }
        content.push_back(std::move(block.members));
    }
    answer["content"] = std::move(content);
    return core::write_sorted(answer);
}

}  // namespace ravo::protocol
