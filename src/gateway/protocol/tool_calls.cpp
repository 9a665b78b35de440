#include "gateway/protocol/tool_calls.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::protocol {
namespace {

bool is_filled_list(const json::value* value) {
    const auto* list = core::as_array(value);
    return list && !list->empty();
}

bool calls_tool(const json::value& choice) {
    return core::as_text(core::find(&choice, "finish_reason")) == "tool_calls" ||
           is_filled_list(core::find(&choice, "message", "tool_calls")) ||
           is_filled_list(core::find(&choice, "delta", "tool_calls"));
}

bool data_calls_tool(std::string_view data) {
    // Only events that look like a tool call are parsed. Most events contain only text, and an
    // incomplete line rarely ends like this.
    if (!data.ends_with('}') || !core::contains(data, "tool_calls")) return false;
    const auto event = core::parse_json(data);
    const json::value* choice = event ? first_choice(*event) : nullptr;
    return choice && calls_tool(*choice);
}

}  // namespace

const json::value* first_choice(const json::value& answer) {
    const json::value* choices = core::find(&answer, "choices");
    return is_filled_list(choices) ? &choices->get_array().front() : nullptr;
}

bool request_declares_tools(const json::value& request) {
    return is_filled_list(core::find(&request, "tools"));
}

bool assistant_text_omits_tools(const json::value& answer) {
    const json::value* choice = first_choice(answer);
    return choice && !calls_tool(*choice);
}

bool ToolCallWatch::push(std::string_view bytes) {
    if (seen_) return true;
    const auto lines = lines_.push(bytes);
    seen_ = std::any_of(lines.begin(), lines.end(),
                        [](const auto& line) { return data_calls_tool(data_of_line(line)); });
    // The last line may be complete although its line end has not arrived yet. A long line is not
    // searched again with every piece.
    constexpr std::size_t kLong = 64 * 1024;
    if (!lines.empty()) looked_at_ = 0;
    const std::string_view rest = lines_.rest();
    const bool is_due = rest.size() < kLong || rest.size() >= 2 * looked_at_;
    if (seen_ || !rest.ends_with('}') || !is_due) return seen_;
    looked_at_ = rest.size();
    return seen_ = data_calls_tool(data_of_line(rest));
}

}  // namespace ravo::protocol
