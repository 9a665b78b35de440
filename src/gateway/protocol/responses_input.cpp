/*
 * Turns the items of a Responses input into Chat messages, one item at a time.
 * normalize_response_item picks a conversion by the item's type, and helpers build the plain
 * messages, the assistant messages with a tool call and the tool results. Types without a rule of
 * their own are judged by the members they have. A call and its result are linked by call_id,
 * which both sides read through the same function. leans_on_stored_answer stands apart and looks
 * at the whole request.
 */
#include "gateway/protocol/responses_input.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/pictures.hpp"
#include "gateway/protocol/tool_history.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;
namespace log = core::log;

json::value message(std::string_view role, json::value content) {
    return json::object{{"content", std::move(content)}, {"role", role}};
}

// A string comes back without quotation marks, and everything else as JSON: 42 becomes "42".
std::string text_or_json(const json::value& value) {
    const auto text = as_text(&value);
    return text ? std::string(*text) : core::write_sorted(value);
}

void warn_of_dropped(const json::value& part) {
    log::warning("dropped a part of the input that a Chat upstream cannot take",
                 {{"part", as_text(find(&part, "type")).value_or("unknown")}});
}

// Converts a picture or a document to a part of a Chat message. Returns null for every other part.
json::value media_part_of(const json::value& part) {
    const auto type = as_text(find(&part, "type"));
    // An image may have no URL, for example only a file_id. The empty value is passed on, and a
    // note that the image is not shown takes its place.
    if (type == "input_image") return picture_part(as_text(find(&part, "image_url")));
    if (type == "input_file")
        return document_part(as_text(find(&part, "file_data")),
                             as_text(find(&part, "filename")).value_or("document.pdf"));
    return nullptr;
}

// Joins texts that follow each other.
json::value normalize_message_content(const json::value* content) {
    // Missing content becomes an empty text. Content that is not an array, including null, is
    // returned as it is.
    if (!content) return "";
    const auto* given = as_array(content);
    if (!given) return *content;
    json::array parts;
    for (const auto& part : *given) {
        // Text is looked for first, so a part with a `text` member counts as text whatever its
        // type says. Bare strings are parts too.
        if (const auto text = as_text(part.is_string() ? &part : find(&part, "text")))
            add_part(parts, chat_text_part(*text));
        else if (json::value media = media_part_of(part); !media.is_null())
            add_part(parts, std::move(media));
        else
            warn_of_dropped(part);
    }
    // If only text is left, the content is a plain string: "a", "b" and "" give "a\nb\n". With a
    // picture or a document it stays an array of parts.
    return as_content(std::move(parts));
}

json::value chat_message(const json::value& item, std::string_view role) {
    json::value converted = message(role, normalize_message_content(find(&item, "content")));
    // The calls are copied unchanged, but only if they are an array; any other value is left out.
    if (const auto* calls = find(&item, "tool_calls"); as_array(calls))
        converted.get_object()["tool_calls"] = *calls;
    return converted;
}

// Calls and results share this default, so a call without an id still matches its result.
std::string_view call_id(const json::value& item) {
    return as_text(find(&item, "call_id")).value_or("call");
}

// An empty name counts as missing and gives way to the default. The namespace is kept beside the
// name and not joined to it here.
json::value tool_call(const json::value& item, std::string_view default_name,
                      std::string_view arguments) {
    const auto name = non_empty_name(item);
    json::object function{{"arguments", arguments}, {"name", name.empty() ? default_name : name}};
    if (const auto name_space = as_text(find(&item, "namespace")))
        function["namespace"] = *name_space;
    json::value converted = message("assistant", nullptr);
    converted.get_object()["tool_calls"] = json::array{json::object{
        {"function", std::move(function)}, {"id", call_id(item)}, {"type", "function"}}};
    return converted;
}

json::value tool_result(const json::value& item, json::value output) {
    json::value converted = message("tool", std::move(output));
    converted.get_object()["tool_call_id"] = call_id(item);
    return converted;
}

// Unlike message content, nothing is dropped here: a part that is neither media nor text is
// written out as JSON, so {"type":"news","id":1} becomes the text {"id":1,"type":"news"}.
json::value convert_output(const json::value* output) {
    if (!output) return "";
    const auto* given = as_array(output);
    if (!given) return json::value(text_or_json(*output));
    json::array parts;
    for (const auto& part : *given) {
        json::value converted = media_part_of(part);
        if (converted.is_null()) {
            const auto text = as_text(find(&part, "text"));
            converted = chat_text_part(text ? *text : text_or_json(part));
        }
        add_part(parts, std::move(converted));
    }
    return as_content(std::move(parts));
}

// Returns a text about the tools that were loaded. They are declared together with all other tools.
std::string loaded_tools(const json::value* tools) {
    // The converted tools are thrown away; the conversion runs only to get the names. A namespace
    // "a" with the tools x and y gives "a__x, a__y".
    json::array chat_tools;
    ChatToolMeta loaded;
    if (const auto* list = as_array(tools))
        for (const auto& tool : *list) push_response_tool_as_chat(tool, "", chat_tools, loaded);
    std::vector<std::string> names;
    for (const auto& [name, tool] : loaded.tools) names.push_back(name);
    return "Loaded tools: " + (names.empty() ? "none" : core::join(names, ", "));
}

// The first member that is present wins, whatever its value. If none is present, the call gets an
// empty object, since Chat arguments must be JSON text.
std::string call_arguments(std::initializer_list<const json::value*> places) {
    for (const auto* arguments : places)
        if (arguments) return canonicalize_tool_arguments(arguments_to_raw_string(*arguments));
    return "{}";
}

// The order decides when several members hold text: the first one that isn't empty is returned
// alone.
std::string plain_response_item_text(const json::value& item) {
    for (const char* place : {"text", "content", "output", "result"})
        if (std::string text = content_value_to_text(find(&item, place)); !text.empty())
            return text;
    return "";
}

// Converts items of hosted and local tools, and items that are newer than this program.
json::value unknown_item(const json::value& item, std::string_view type) {
    // The order of these checks goes from the most specific form to the least. An output counts as
    // a tool result only with a call_id. So {"type":"note","result":"seen"} is no result and,
    // having no name, becomes a user message with the text "seen".
    const auto* output = find(&item, "output");
    if (!output) output = find(&item, "result");
    if (output && as_text(find(&item, "call_id"))) return tool_result(item, convert_output(output));
    if (!non_empty_name(item).empty())
        return tool_call(item, "",
                         call_arguments({find(&item, "arguments"), find(&item, "input")}));
    if (const std::string text = plain_response_item_text(item); !text.empty())
        return message("user", json::value(text));
    // Nothing readable was found, so the model gets the whole item as JSON instead of losing it.
    log::warning("未识别的 Responses input item 无文本字段，按原结构降级", {{"item_type", type}});
    return message("user", json::value(core::write_sorted(item)));
}

}  // namespace

std::string reasoning_item_text(const json::value& item) {
    if (as_text(find(&item, "type")) != "reasoning") return "";
    // The summary is used only when the content has no text.
    const std::string text = content_value_to_text(find(&item, "content"));
    return text.empty() ? content_value_to_text(find(&item, "summary")) : text;
}

std::optional<json::value> normalize_response_item(const json::value& item) {
    if (!item.is_object()) return message("user", json::value(text_or_json(item)));
    const std::string_view role = as_text(find(&item, "role")).value_or("user");
    const auto type = as_text(find(&item, "type"));
    // An item without a type is already close to a Chat message. Its role stays as it is, even
    // "developer", and a tool message keeps its tool_call_id.
    if (!type) {
        json::value converted = chat_message(item, role);
        if (const auto id = as_text(find(&item, "tool_call_id")))
            converted.get_object()["tool_call_id"] = *id;
        return converted;
    }
    // With a type, the role "developer" becomes "system".
    if (type == "message" || type == "input_message")
        return chat_message(item, role == "developer" ? "system" : role);
    if (type == "function_call")
        return tool_call(
            item, "function",
            call_arguments({find(&item, "arguments"), find(&item, "function", "arguments")}));
    // The input of a custom tool is free text, but Chat arguments are JSON, so the text is
    // wrapped: *** Begin becomes {"input":"*** Begin"}.
    if (type == "custom_tool_call")
        return tool_call(item, "custom",
                         core::write_sorted(
                             json::object{{"input", as_text(find(&item, "input")).value_or("")}}));
    if (type == "local_shell_call")
        return tool_call(item, "local_shell", call_arguments({find(&item, "action")}));
    if (type == "tool_search_call")
        return tool_call(item, "tool_search", call_arguments({find(&item, "arguments")}));
    // An item without an id belongs to a search that the vendor ran itself.
    if (type == "tool_search_output" && as_text(find(&item, "call_id")))
        return tool_result(item, json::value(loaded_tools(find(&item, "tools"))));
    if (type == "function_call_output" || type == "custom_tool_call_output")
        return tool_result(item, convert_output(find(&item, "output")));
    // Without any text there is nothing to instruct, so no message is made.
    if (type == "instructions" || type == "developer_message") {
        const std::string text = plain_response_item_text(item);
        if (text.empty()) return std::nullopt;
        return message("system", json::value(text));
    }
    // This only warns; the item is dropped by the common return below.
    if (type == "item_reference")
        log::warning(
            "dropped a reference to an answer that the gateway has not stored; clients "
            "that send the whole conversation (store: false) need none",
            {{"item_id", as_text(find(&item, "id")).value_or("")}});
    // Only the vendor that made it can read an encrypted item.
    const bool is_secret =
        find(&item, "encrypted_content") && plain_response_item_text(item).empty();
    // A tool_search_output gets here only if it has no call_id. The thoughts of a reasoning item
    // are not in the result; reasoning_item_text returns them.
    if (type == "reasoning" || type == "item_reference" || type == "additional_tools" ||
        type == "tool_search_output" || is_secret)
        return std::nullopt;
    // Must come before unknown_item, which would send the picture's `result` to the model as the
    // text of a user message.
    if (type == "image_generation_call") return message("assistant", json::value(kHiddenPicture));
    return unknown_item(item, *type);
}

bool leans_on_stored_answer(const json::value& request) {
    if (!as_text(find(&request, "previous_response_id"))) return false;
    const auto* items = as_array(find(&request, "input"));
    // Input that is a plain string or an empty array has no earlier turns, so the result is true.
    // An assistant message or a type that ends in "_call" shows that the client sent the
    // conversation itself. A function_call_output does not count, because its call may be only in
    // the stored answer.
    return !items || std::ranges::none_of(*items, [](const json::value& item) {
        return as_text(find(&item, "role")) == "assistant" ||
               as_text(find(&item, "type")).value_or("").ends_with("_call");
    });
}

}  // namespace ravo::protocol
