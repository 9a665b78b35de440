#include "gateway/protocol/chat_json.hpp"

#include <utility>

#include "core/text.hpp"

namespace ravo::protocol {

using core::as_text;
using core::find;

namespace {

bool begins_another_call(const StreamedToolCall& more, const StreamedToolCall& call,
                         bool told_by_id) {
    const bool other_id = !more.id.empty() && more.id != call.id;
    if (told_by_id && other_id && !call.id.empty()) return true;
    if (more.name.empty() || call.name.empty()) return false;
    // Some upstreams repeat the name next to the same id, or in a fragment that says nothing else.
    const bool says_more = more.name != call.name || !core::trim(more.arguments).empty();
    return (other_id || (more.id.empty() && says_more)) && call.end_of_arguments.is_reached();
}

// Whether a delta says nothing. Many only contain a role and an empty text.
bool says_nothing(const json::value* delta) {
    const auto* calls = core::as_array(find(delta, "tool_calls"));
    return (!calls || calls->empty()) && reasoning_text(delta).empty() &&
           said_text(delta).empty() && as_text(find(delta, "text")).value_or("").empty();
}

}  // namespace

const json::value* delta_of(const json::value* choice, bool nothing_yet) {
    const json::value* delta = find(choice, "delta");
    const bool repeats = !nothing_yet && finish_reason(choice);
    if (!repeats && says_nothing(delta))
        if (const json::value* message = find(choice, "message")) return message;
    return delta;
}

std::optional<std::string_view> finish_reason(const json::value* choice) {
    const auto reason = as_text(find(choice, "finish_reason"));
    return reason == "" || reason == "null" ? std::nullopt : reason;
}

std::string text_of(const json::value* holder, std::string_view member) {
    return std::string(as_text(find(holder, member)).value_or(""));
}

std::string content_value_to_text(const json::value* content) {
    std::string text(as_text(content).value_or(""));
    if (const auto* parts = core::as_array(content))
        for (const auto& part : *parts)
            text += as_text(part.is_string() ? &part : find(&part, "text")).value_or("");
    return text;
}

std::string said_text(const json::value* message) {
    const std::string text = content_value_to_text(find(message, "content"));
    return text.empty() ? text_of(message, "refusal") : text;
}

std::string_view reasoning_text(const json::value* message) {
    const auto text = as_text(find(message, "reasoning_content")).value_or("");
    return text.empty() ? as_text(find(message, "reasoning")).value_or("") : text;
}

bool are_no_arguments(std::string_view arguments) {
    arguments = core::trim(arguments);
    return arguments.empty() || arguments == "null";
}

void ObjectEnd::push(std::string_view piece) {
    for (const char c : piece) {
        if (std::exchange(is_escaped_, false)) continue;
        if (c == '"') is_in_text_ = !is_in_text_;
        if (is_in_text_) {
            is_escaped_ = c == '\\';
        } else if (c == '{' || c == '[') {
            has_begun_ = true;
            ++depth_;
        } else if (c == '}' || c == ']') {
            --depth_;
        }
    }
}

void StreamedToolCall::add(const json::value& fragment) {
    // Later fragments may repeat the name or leave it empty, and some upstreams make up an id for
    // every fragment. So the first id stays, because the client knows it.
    if (id.empty()) id = as_text(find(&fragment, "id")).value_or("");
    if (const auto text = as_text(find(&fragment, "function", "name")).value_or(""); !text.empty())
        name = text;
    const std::size_t before = arguments.size();
    const json::value* piece = find(&fragment, "function", "arguments");
    if (const auto text = as_text(piece))
        arguments += *text;
    else if (piece && piece->is_structured())  // some upstreams send the value itself, not its text
        arguments += core::write_compact(*piece);
    end_of_arguments.push(std::string_view(arguments).substr(before));
}

std::string StreamedToolCall::shown_id(std::uint64_t number) const {
    return id.empty() ? "tool_" + std::to_string(number) : id;
}

bool StreamedToolCall::is_cut_off() const {
    return !core::trim(arguments).empty() && !core::parse_json(arguments);
}

std::optional<std::uint64_t> ToolCallNumbering::number_of(const json::value& fragment) {
    StreamedToolCall more;
    more.add(fragment);
    const auto index = core::as_count(find(&fragment, "index"));
    if (index) index_ = *index;

    const auto known = latest_.find(index_);
    if (known == latest_.end() || begins_another_call(more, known->second.call, !index)) {
        constexpr std::size_t kMostCalls = 1000;
        if (taken_.size() >= kMostCalls) return std::nullopt;
        std::uint64_t number = known == latest_.end() ? index_ : known->second.number + 1;
        while (!taken_.insert(number).second) ++number;
        latest_[index_] = {number, std::move(more)};
        return number;
    }
    known->second.call.add(fragment);
    return known->second.number;
}

std::optional<std::string> upstream_error(const json::value& answer) {
    // Google puts its errors into a list.
    if (const auto* list = core::as_array(&answer); list && list->size() == 1)
        return upstream_error(list->front());
    const json::value* error = find(&answer, "error");
    if (!error) {
        const auto* choices = find(&answer, "choices");
        if (choices && !choices->is_null()) return std::nullopt;
        // Some vendors report an error in a member of their own, with a status of success.
        const auto* own = find(&answer, "base_resp");
        const bool failed = core::as_count(find(own, "status_code")).value_or(0) != 0;
        for (const auto* place : {find(&answer, "message"), find(&answer, "msg"),
                                  failed ? find(own, "status_msg") : nullptr})
            if (const auto message = as_text(place)) return std::string(*message);
        return std::nullopt;
    }
    const auto text = as_text(error);
    const auto* members = core::as_object(error);
    if (error->is_null() || (text && core::trim(*text).empty()) || (members && members->empty()))
        return std::nullopt;
    if (const auto message = as_text(find(error, "message"))) return std::string(*message);
    return core::write_sorted(*error);
}

}  // namespace ravo::protocol
