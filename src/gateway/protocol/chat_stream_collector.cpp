#include "gateway/protocol/chat_stream_collector.hpp"

#include <algorithm>
#include <map>

#include "core/json.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {
namespace {

using core::find;

// One of the answer's `choices`.
class CollectedChoice {
public:
    void add(const json::value& choice) {
        if (const auto reason = finish_reason(&choice)) finish_reason_ = *reason;
        const json::value* called = delta_of(&choice, calls_.empty());
        const json::value* said = delta_of(&choice, !message_.contains("content"));
        const json::value* rest = delta_of(&choice, message_.empty() && calls_.empty());
        grow("content", json::value(content_value_to_text(find(said, "content"))));
        if (const auto* members = core::as_object(rest))
            for (const auto& [key, piece] : *members)
                if (key != "role" && key != "content" && key != "tool_calls") grow(key, piece);
        if (const auto* fragments = core::as_array(find(called, "tool_calls")))
            for (const auto& fragment : *fragments) {
                const auto number = numbering_.number_of(fragment);
                if (number)
                    calls_[*number].add(fragment);
                else
                    calls_too_often_ = true;
            }
    }

    bool calls_too_often() const { return calls_too_often_; }

    // Whether the stream ended inside a tool call. Without a finish reason, it may have ended
    // anywhere.
    bool ends_inside_call() const {
        if (!finish_reason_.is_null()) return false;
        return std::any_of(calls_.begin(), calls_.end(),
                           [](const auto& call) { return call.second.is_cut_off(); });
    }

    json::object whole(std::uint64_t index) && {
        json::array calls;
        for (const auto& [number, call] : calls_) {
            if (!call.is_known()) continue;
            json::object function{{"arguments", call.arguments}, {"name", call.shown_name()}};
            calls.push_back(json::object{{"function", std::move(function)},
                                         {"id", call.shown_id(number)},
                                         {"type", "function"}});
        }
        if (!calls.empty()) message_["tool_calls"] = std::move(calls);
        message_["role"] = "assistant";
        message_.emplace("content", nullptr);
        return {{"finish_reason", std::move(finish_reason_)},
                {"index", index},
                {"message", std::move(message_)}};
    }

private:
    // Texts arrive in pieces, and all other values arrive whole.
    void grow(std::string_view key, const json::value& piece) {
        if (piece.is_null() || core::as_text(&piece) == "") return;
        json::value& all = message_[key];
        if (all.is_string() && piece.is_string())
            all.get_string() += piece.get_string();
        else
            all = piece;
    }

    json::object message_;
    std::map<std::uint64_t, StreamedToolCall> calls_;
    ToolCallNumbering numbering_;
    bool calls_too_often_ = false;
    json::value finish_reason_;
};

// Removes a member and returns it, or returns null when there is none.
json::value take(json::object& from, std::string_view key) {
    json::value taken;
    if (json::value* member = from.if_contains(key)) taken = std::move(*member);
    core::erase_member(from, key);
    return taken;
}

}  // namespace

core::Result<std::string> collect_chat_stream(std::string_view events) {
    json::object answer;
    std::map<std::uint64_t, CollectedChoice> choices;

    SseLineParser parser;
    auto lines = parser.push(events);
    lines.push_back(parser.take_rest());
    for (const auto& line : lines) {
        const auto chunk = core::parse_json(data_of_line(line));
        const auto* members = chunk ? core::as_object(&*chunk) : nullptr;
        if (!members) continue;
        if (const auto error = upstream_error(*chunk)) return core::Error{*error};
        for (const auto& [key, value] : *members) {
            // Some upstreams write `usage` into every chunk, but only one contains counts.
            const bool says_nothing =
                key == "usage" ? !core::extract_usage_from_json(*chunk) : value.is_null();
            if (key != "choices" && !says_nothing) answer[key] = value;
        }
        if (const auto* list = core::as_array(find(&*chunk, "choices")))
            for (const auto& choice : *list)
                choices[core::as_count(find(&choice, "index")).value_or(0)].add(choice);
    }
    if (choices.empty()) return core::Error{"上游事件流没有内容"};

    json::array whole;
    for (auto& [index, choice] : choices) {
        if (choice.calls_too_often()) return core::Error{kTooManyToolCalls};
        if (choice.ends_inside_call()) return core::Error{"上游在工具调用中途中断"};
        whole.push_back(std::move(choice).whole(index));
    }
    answer["choices"] = std::move(whole);
    answer["object"] = "chat.completion";
    return core::write_sorted(answer);
}

core::Result<std::string> replay_chat_answer(std::string_view answer) {
    constexpr std::string_view kDone = "data: [DONE]\n\n";
    auto whole = core::parse_json(answer);
    if (!whole) return core::wrap("OpenAI 响应体不是合法 JSON", whole.error());
    // An answer without choices is an error. The stream contains it unchanged.
    if (!core::as_array(find(&*whole, "choices"))) {
        std::string events = format_sse_data(*whole);
        return events += kDone;
    }

    json::object& chunk = whole->get_object();
    json::value choices = take(chunk, "choices");
    json::value usage = take(chunk, "usage");
    chunk["object"] = "chat.completion.chunk";
    std::string events;
    for (json::value& choice : choices.get_array()) {
        const json::value* index = find(&choice, "index");
        const auto tell = [&](json::object delta, const json::value* reason = nullptr) {
            chunk["choices"] = json::array{json::object{
                {"delta", std::move(delta)},
                {"finish_reason", reason ? *reason : json::value()},
                {"index", index ? *index : json::value(0)},
            }};
            events += format_sse_data(chunk);
        };
        // Models send their thoughts first, then the text, then the calls.
        json::object message;
        if (json::value* given = find(&choice, "message"); given && given->is_object())
            message = std::move(given->get_object());
        json::value content = take(message, "content");
        json::value calls = take(message, "tool_calls");
        tell(std::move(message));
        if (!content.is_null()) tell({{"content", std::move(content)}});
        if (auto* list = calls.if_array()) {
            for (std::size_t i = 0; i < list->size(); ++i)
                if (auto* call = (*list)[i].if_object()) (*call)["index"] = i;
            tell({{"tool_calls", std::move(calls)}});
        }
        if (!usage.is_null()) chunk["usage"] = usage;
        tell({}, find(&choice, "finish_reason"));
    }
    return events += kDone;
}

}  // namespace ravo::protocol
