#include "gateway/protocol/only_functions.hpp"

#include <utility>

#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/responses_input.hpp"
#include "gateway/protocol/responses_items.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::find;

// Turns a call of any tool into a call of a function, and its result into the result of one. Other
// items stay the same.
json::value with_function(const json::value& item, const ChatToolMeta& tools) {
    constexpr std::string_view kConverted[] = {"function_call", "custom_tool_call",
                                               "local_shell_call", "tool_search_call",
                                               "tool_search_output"};
    const std::string type = text_of(&item, "type");
    if (type == "custom_tool_call_output") {
        json::value result = item;
        result.get_object()["type"] = "function_call_output";
        return result;
    }
    if (!core::is_one_of(type, kConverted)) return item;
    const auto message = normalize_response_item(item);
    if (!message) return item;
    const json::value* calls = find(&*message, "tool_calls");
    if (!calls)
        return json::object{{"call_id", text_of(&*message, "tool_call_id")},
                            {"output", text_of(&*message, "content")},
                            {"type", "function_call_output"}};
    const json::value& call = calls->get_array().front();
    const json::value& function = *find(&call, "function");
    const ToolName name{text_of(&function, "name"), text_of(&function, "namespace")};
    return json::object{{"arguments", text_of(&function, "arguments")},
                        {"call_id", text_of(&call, "id")},
                        {"name", upstream_tool_name(name, tools)},
                        {"type", "function_call"}};
}

}  // namespace

ChatToolMeta declare_only_functions(RequestEdit& request) {
    ChatToolMeta tools;
    tools.has_declared_tools = true;
    json::array chat_tools;
    if (const auto* list = as_array(request.find("tools")))
        for (const auto& tool : *list) push_response_tool_as_chat(tool, "", chat_tools, tools);
    if (const json::value* input = request.find("input")) {
        collect_input_declared_tools(*input, chat_tools, tools);
        json::array items;
        if (const auto* list = as_array(input))
            for (const auto& item : *list)
                if (text_of(&item, "type") != "additional_tools")
                    items.push_back(with_function(item, tools));
        if (!items.empty()) request.set("input", std::move(items));
    }
    json::array functions;
    for (json::value& tool : chat_tools) {
        json::object function = std::move(find(&tool, "function")->get_object());
        function["strict"] = false;  // in Responses, the usual value is true
        function["type"] = "function";
        functions.push_back(std::move(function));
    }
    request.drop("tools");
    if (!functions.empty()) request.set("tools", std::move(functions));
    if (const json::value* choice = request.find("tool_choice"); core::as_object(choice)) {
        const std::string name(non_empty_name(*choice));
        if (functions.empty() || name.empty())
            request.drop("tool_choice");
        else
            request.set("tool_choice", json::object{{"name", upstream_tool_name({name, ""}, tools)},
                                                    {"type", "function"}});
    }
    return tools;
}

std::string ClientCalls::whole(std::string answer) const {
    auto parsed = core::parse_json(answer);
    if (!parsed) return answer;
    restore_all(*parsed);
    return core::write_sorted(*parsed);
}

std::string ClientCalls::feed(std::string_view bytes) {
    std::string events;
    for (const auto& line : lines_.push(bytes)) {
        const std::string_view data = data_of_line(line);
        auto event = core::parse_json(data);
        if (event && restore_event(*event)) events += format_sse_data(*event);
        if (data == "[DONE]") events += "data: [DONE]\n\n";
    }
    return events;
}

void ClientCalls::restore(json::value& item, bool has_begun) const {
    const std::string name = text_of(&item, "name");
    if (text_of(&item, "type") != "function_call") return;
    const bool is_own = restore_tool_name(name, tools_) == ToolName{name, ""};
    if (is_own && tool_kind(name, tools_) == ToolKind::Function) return;
    StreamedToolCall call;
    call.id = text_of(&item, "call_id");
    call.name = name;
    call.arguments = text_of(&item, "arguments");
    const ResponseIds ids("");
    json::object own =
        has_begun ? tool_item_shell(call, tools_, ids, 0) : tool_item(call, tools_, ids, 0);
    own["id"] = text_of(&item, "id");
    item = std::move(own);
}

void ClientCalls::restore_all(json::value& answer) const {
    if (json::value* output = find(&answer, "output"); as_array(output))
        for (json::value& item : output->get_array()) restore(item);
}

// Returns false when the client must not get this event.
bool ClientCalls::restore_event(json::value& event) {
    const std::string type = text_of(&event, "type");
    const std::uint64_t place = core::as_count(find(&event, "output_index")).value_or(0);
    if (json::value* response = find(&event, "response")) restore_all(*response);
    if (json::value* item = find(&event, "item")) {
        const bool has_begun = type == "response.output_item.added";
        if (has_begun) names_[place] = text_of(item, "name");
        restore(*item, has_begun);
    }
    if (!type.starts_with("response.function_call_arguments.")) return true;
    const ToolKind kind = tool_kind(names_[place], tools_);
    if (kind == ToolKind::Function) return true;
    if (kind == ToolKind::Search || !type.ends_with(".done")) return false;
    json::value item = json::object{{"arguments", text_of(&event, "arguments")},
                                    {"name", names_[place]},
                                    {"type", "function_call"}};
    restore(item);
    core::erase_member(event.get_object(), "arguments");
    event.get_object()["input"] = text_of(&item, "input");
    event.get_object()["type"] = "response.custom_tool_call_input.done";
    return true;
}

}  // namespace ravo::protocol
