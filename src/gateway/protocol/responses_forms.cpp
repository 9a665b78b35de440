/*
 * Replays a complete Responses answer as a numbered event stream, and finds the complete answer in
 * such a stream. For a replay, the text is parsed and checked first, then an EventWriter produces
 * the opening events, the events of each output item, a final event with the whole answer, and the
 * end mark. Collecting relies on that final event and ignores the pieces before it.
 */
#include "gateway/protocol/responses_forms.hpp"

#include <algorithm>

#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;

// Writes numbered events, and knows to which item they belong.
class EventWriter {
public:
    // The counter is raised before use, so the first event has number 1.
    void add(std::string_view type, json::object event) {
        event["type"] = type;
        event["sequence_number"] = ++sequence_number_;
        events_ += format_sse_data(event);
    }
    // A message is announced empty and in progress, and its parts follow. Other items, such as
    // function calls, are complete in both events. The index moves on only after the done event,
    // because all events of one item must carry the same output_index.
    void add_item(const json::value& item) {
        const bool is_message = as_text(find(&item, "type")) == "message";
        json::value begun = item;
        if (is_message) begun.get_object()["status"] = "in_progress";
        if (is_message) begun.get_object()["content"] = json::array();
        add("response.output_item.added", {{"output_index", index_}, {"item", std::move(begun)}});
        if (const auto* parts = core::as_array(find(&item, "content")); parts && is_message)
            for (std::size_t i = 0; i < parts->size(); ++i)
                add_part(as_text(find(&item, "id")).value_or(""), i, (*parts)[i]);
        add("response.output_item.done", {{"output_index", index_}, {"item", item}});
        ++index_;
    }
    // Moves the text out, so this must be the last call on a writer.
    std::string take() { return std::move(events_) + "data: [DONE]\n\n"; }

private:
    // A part with text is announced with an empty text, then sent as one delta that holds all of
    // it. A part without text, such as a refusal, appears whole in the added and done events and
    // has no delta.
    void add_part(std::string_view item_id, std::size_t content_index, const json::value& part) {
        const auto about_part = [&](std::string_view type, std::string_view key,
                                    json::value value) {
            add(type, {{"output_index", index_},
                       {"item_id", item_id},
                       {"content_index", content_index},
                       {key, std::move(value)}});
        };
        const auto text = as_text(find(&part, "text"));
        json::value begun = part;
        if (text) begun.get_object()["text"] = "";
        about_part("response.content_part.added", "part", std::move(begun));
        if (text) about_part("response.output_text.delta", "delta", json::value(*text));
        if (text) about_part("response.output_text.done", "text", json::value(*text));
        about_part("response.content_part.done", "part", part);
    }

    std::string events_;
    int sequence_number_ = 0;
    int index_ = 0;
};

}  // namespace

std::string responses_events(const json::object& answer) {
    json::object begun{
        {"object", "response"}, {"status", "in_progress"}, {"output", json::array()}};
    // Members that the answer lacks are left out here, not sent as null.
    for (const char* member : {"id", "model", "created_at"})
        if (const auto* value = answer.if_contains(member)) begun[member] = *value;

    EventWriter events;
    events.add("response.created", {{"response", begun}});
    events.add("response.in_progress", {{"response", begun}});
    if (const auto* output = core::as_array(answer.if_contains("output")))
        for (const auto& item : *output) events.add_item(item);
    // The status names the last event, so "incomplete" gives response.incomplete. An answer
    // without a status counts as completed.
    const auto status = as_text(answer.if_contains("status")).value_or("completed");
    events.add("response." + std::string(status), {{"response", answer}});
    return events.take();
}

core::Result<std::string> replay_responses_answer(std::string_view answer) {
    const auto whole = core::parse_json(answer);
    if (!whole) return whole.error();
    // Only an object can have an `output` array, so this check also makes get_object below valid.
    // It turns away error bodies and null.
    if (!core::as_array(find(&*whole, "output"))) return core::Error{"上游返回错误响应"};
    return responses_events(whole->get_object());
}

core::Result<std::string> collect_responses_stream(std::string_view events) {
    SseLineParser parser;
    auto lines = parser.push(events);
    // The last line may lack its line break, and push alone would not return it.
    lines.push_back(parser.take_rest());
    // Goes backwards to meet the final event first. The end mark is not JSON and is passed over,
    // as are events that are still in progress, so a stream that broke off early fails. A response
    // without a status is accepted.
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
        const auto event = core::parse_json(data_of_line(*line));
        const auto* answer = event ? find(&*event, "response") : nullptr;
        if (answer && as_text(find(answer, "status")) != "in_progress")
            return core::write_sorted(*answer);
    }
    return core::Error{"上游事件流没有内容"};
}

}  // namespace ravo::protocol
