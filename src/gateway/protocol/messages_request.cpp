#include "gateway/protocol/messages_request.hpp"

#include <algorithm>
#include <vector>

#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/pictures.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;

constexpr std::string_view kLineFeed = "\n";

json::object plain_message(std::string_view role, std::string_view content) {
    return {{"content", content}, {"role", role}};
}

// Returns the texts of a content, each on its own line.
std::string messages_content_to_text(const json::value& content) {
    if (const auto text = as_text(&content)) return std::string(*text);
    std::vector<std::string> texts;
    if (const auto* blocks = core::as_array(&content)) {
        for (const auto& block : *blocks) {
            const auto type = as_text(find(&block, "type"));
            if (const auto text = as_text(find(&block, "text")); type == "text" && text)
                texts.emplace_back(*text);
            // A tool that the client has found for the model. The request's `tools` declare it.
            if (const auto name = as_text(find(&block, "tool_name"));
                type == "tool_reference" && name)
                texts.push_back("Loaded tool: " + fit_tool_name(*name));
            if (const auto* inner = find(&block, "content"); type == "tool_result" && inner)
                if (auto text = messages_content_to_text(*inner); !text.empty())
                    texts.push_back(std::move(text));
        }
    }
    return core::join(texts, kLineFeed);
}

void convert_assistant_blocks(const json::array& blocks, bool keep_thoughts,
                              json::array& messages) {
    keep_thoughts = keep_thoughts && std::ranges::any_of(blocks, [](const json::value& block) {
                        return as_text(find(&block, "type")) == "tool_use";
                    });
    std::vector<std::string> texts, thoughts;
    json::array tool_calls;
    for (const auto& block : blocks) {
        const auto type = as_text(find(&block, "type"));
        if (type == "text") {
            if (const auto text = as_text(find(&block, "text"))) texts.emplace_back(*text);
        } else if (type == "thinking") {
            const auto thinking = as_text(find(&block, "thinking"));
            if (thinking && keep_thoughts)
                thoughts.emplace_back(*thinking);
            else if (thinking)
                texts.push_back("[thinking]\n" + std::string(*thinking));
        } else if (type == "tool_use") {
            const json::value* input = find(&block, "input");
            json::object function{
                {"arguments", input ? core::write_compact(*input) : "{}"},
                {"name", fit_tool_name(as_text(find(&block, "name")).value_or("tool"))},
            };
            tool_calls.push_back(json::object{
                {"function", std::move(function)},
                {"id", as_text(find(&block, "id")).value_or("tool")},
                {"type", "function"},
            });
        }
    }
    // Some upstreams refuse an answer without a word.
    if (core::join(texts, "").empty() && tool_calls.empty()) return;
    json::object message{{"content", nullptr}, {"role", "assistant"}};
    if (!texts.empty()) message["content"] = core::join(texts, kLineFeed);
    if (!tool_calls.empty()) message["tool_calls"] = std::move(tool_calls);
    if (!thoughts.empty()) message["reasoning_content"] = core::join(thoughts, kLineFeed);
    messages.push_back(std::move(message));
}

std::string source_url(const json::value* source) {
    if (as_text(find(source, "type")) == "url") return text_of(source, "url");
    const auto media_type = as_text(find(source, "media_type"));
    const auto data = as_text(find(source, "data"));
    if (as_text(find(source, "type")) != "base64" || !media_type || !data) return "";
    return write_data_url({*media_type, *data});
}

// Converts a picture or a document to a part of a Chat message. Returns null for other blocks.
json::value media_part(const json::value& block) {
    const auto type = as_text(find(&block, "type"));
    const json::value* source = find(&block, "source");
    if (type == "image") return picture_part(source_url(source));
    if (type != "document") return nullptr;
    std::string text(
        as_text(find(source, "type")) == "text" ? as_text(find(source, "data")).value_or("") : "");
    if (const json::value* content = find(source, "content"))
        text = messages_content_to_text(*content);
    if (!text.empty()) return json::object{{"text", text}, {"type", "text"}};
    const std::string url = source_url(source);
    return document_part(url.starts_with("data:") ? url : "",
                         as_text(find(&block, "title")).value_or("document.pdf"));
}

// Blocks without a text are replaced by their type. An empty result would tell the model that there
// was nothing.
json::value tool_result_content(const json::value& content) {
    const std::string text = messages_content_to_text(content);
    json::array parts;
    if (!text.empty()) add_part(parts, json::object{{"text", text}, {"type", "text"}});
    const auto* blocks = core::as_array(&content);
    for (std::size_t i = 0; blocks && i < blocks->size(); ++i)
        if (json::value part = media_part((*blocks)[i]); !part.is_null())
            add_part(parts, std::move(part));
    std::string others;
    if (blocks && parts.empty())
        for (const auto& block : *blocks)
            if (const auto type = as_text(find(&block, "type")); type && type != "text")
                others += "[" + std::string(*type) + "]";
    return parts.empty() ? json::value(others) : as_content(std::move(parts));
}

void convert_user_blocks(const json::array& blocks, json::array& messages) {
    std::vector<std::string> texts;
    json::array media;
    for (const auto& block : blocks) {
        const auto type = as_text(find(&block, "type"));
        if (type == "tool_result") {
            // Chat upstreams want the results right after the calls, before any new text.
            const json::value* content = find(&block, "content");
            messages.push_back(json::object{
                {"content", content ? tool_result_content(*content) : ""},
                {"role", "tool"},
                {"tool_call_id", as_text(find(&block, "tool_use_id")).value_or("")},
            });
        } else if (type == "text") {
            if (const auto text = as_text(find(&block, "text"))) texts.emplace_back(*text);
        } else if (json::value part = media_part(block); !part.is_null()) {
            media.push_back(std::move(part));
        }
    }
    json::array parts;
    if (!texts.empty())
        parts.push_back(json::object{{"text", core::join(texts, kLineFeed)}, {"type", "text"}});
    for (auto& part : media) add_part(parts, std::move(part));
    if (!parts.empty())
        messages.push_back(
            json::object{{"content", as_content(std::move(parts))}, {"role", "user"}});
}

void convert_blocks(std::string_view role, const json::array& blocks, bool keep_thoughts,
                    json::array& messages) {
    if (role == "assistant") return convert_assistant_blocks(blocks, keep_thoughts, messages);
    if (role == "user") return convert_user_blocks(blocks, messages);
    std::vector<std::string> texts;
    for (const auto& block : blocks)
        if (const auto text = as_text(find(&block, "text"));
            text && as_text(find(&block, "type")) == "text")
            texts.emplace_back(*text);
    if (const auto text = core::join(texts, kLineFeed); !text.empty())
        messages.push_back(plain_message(role, text));
}

json::array convert_messages(const json::value& body, bool keep_thoughts) {
    json::array messages;
    if (const json::value* system = find(&body, "system"))
        if (const auto text = messages_content_to_text(*system); !text.empty())
            messages.push_back(plain_message("system", text));
    if (const auto* list = core::as_array(find(&body, "messages"))) {
        for (const auto& message : *list) {
            const auto role = as_text(find(&message, "role")).value_or("user");
            const json::value* content = find(&message, "content");
            if (const auto text = as_text(content))
                messages.push_back(plain_message(role, *text));
            else if (const auto* blocks = core::as_array(content))
                convert_blocks(role, *blocks, keep_thoughts, messages);
        }
    }
    return messages;
}

// Whether only the vendor can run a tool. The vendor's tools have no schema, and a date in their
// type. Clients can run a few of them.
bool is_run_by_vendor(const json::value& tool) {
    const auto type = as_text(find(&tool, "type")).value_or("");
    const bool has_date = !type.empty() && type.back() >= '0' && type.back() <= '9';
    if (!has_date || find(&tool, "input_schema")) return false;
    constexpr std::string_view kRunByClients[] = {"bash_", "computer_", "memory_", "text_editor_"};
    return std::ranges::none_of(kRunByClients, [&](auto start) { return type.starts_with(start); });
}

json::value convert_tools(const json::value& tools) {
    const auto* list = core::as_array(&tools);
    if (!list) return tools;
    json::array converted;
    for (const auto& tool : *list) {
        const auto name = as_text(find(&tool, "name"));
        if (!name || is_run_by_vendor(tool)) continue;
        const json::value* schema = find(&tool, "input_schema");
        json::object function{
            {"description", as_text(find(&tool, "description")).value_or("")},
            {"name", fit_tool_name(*name)},
            {"parameters",
             schema ? *schema : json::object{{"properties", json::object()}, {"type", "object"}}},
        };
        converted.push_back(json::object{{"function", std::move(function)}, {"type", "function"}});
    }
    return converted;
}

json::value convert_tool_choice(const json::value& choice) {
    const auto type = as_text(choice.is_string() ? &choice : find(&choice, "type"));
    if (type == "any") return "required";
    if (type == "auto" || type == "none") return json::value(*type);
    if (type != "tool" || choice.is_string()) return choice;
    const auto name = as_text(find(&choice, "name")).value_or("");
    return json::object{{"function", {{"name", fit_tool_name(name)}}}, {"type", "function"}};
}

bool offers(const json::value& tools, const json::value& choice) {
    const auto name = as_text(find(&choice, "function", "name"));
    const auto* list = core::as_array(&tools);
    return !name || !list || std::ranges::any_of(*list, [&](const json::value& tool) {
        return as_text(find(&tool, "function", "name")) == name;
    });
}

// Both protocols know JSON schemas. Only Chat Completions know other formats.
json::value convert_format(const json::value& format) {
    const json::value* schema = find(&format, "schema");
    if (as_text(find(&format, "type")) != "json_schema" || !schema) return nullptr;
    return json::object{{"json_schema", {{"name", "answer"}, {"schema", *schema}}},
                        {"type", "json_schema"}};
}

const json::value* not_null(const json::value* value) {
    return value && !value->is_null() ? value : nullptr;
}

}  // namespace

json::object messages_to_chat(const json::value& request, std::string_view upstream_model,
                              std::optional<std::uint64_t> default_max_tokens, bool keep_thoughts) {
    const auto member = [&](std::string_view key) { return find(&request, key); };

    const bool stream = core::is_true(member("stream"));
    json::object chat{{"messages", convert_messages(request, keep_thoughts)},
                      {"model", upstream_model},
                      {"stream", stream}};
    if (stream) chat["stream_options"] = {{"include_usage", true}};

    const json::value* limit = member("max_tokens");
    if (!limit) limit = member("max_tokens_to_sample");
    if (not_null(limit))
        chat["max_tokens"] = *limit;
    else if (default_max_tokens)
        chat["max_tokens"] = *default_max_tokens;

    if (const auto* value = not_null(member("temperature"))) chat["temperature"] = *value;
    if (const auto* value = not_null(member("top_p"))) chat["top_p"] = *value;
    if (const auto* value = not_null(member("stop_sequences"))) chat["stop"] = *value;

    const json::value* format = find(&request, "output_config", "format");
    if (!format) format = member("output_format");  // older clients use this name
    if (json::value converted = format ? convert_format(*format) : nullptr; !converted.is_null())
        chat["response_format"] = std::move(converted);

    const json::value* tools = member("tools");
    if (tools) chat["tools"] = convert_tools(*tools);
    // Upstreams refuse an empty list of tools, and a tool choice without tools.
    if (tools && chat["tools"] == json::array())
        chat.erase("tools");
    else if (const json::value* given = member("tool_choice"))
        if (json::value choice = convert_tool_choice(*given);
            !tools || offers(chat["tools"], choice))
            chat["tool_choice"] = std::move(choice);
    if (core::is_true(find(&request, "tool_choice", "disable_parallel_tool_use")) &&
        chat.contains("tools"))
        chat["parallel_tool_calls"] = false;
    return chat;
}

MessagesTools messages_tools(const json::value& request) {
    MessagesTools tools;
    if (const auto* list = core::as_array(find(&request, "tools")))
        for (const auto& tool : *list)
            if (const auto name = as_text(find(&tool, "name")))
                if (std::string fit = fit_tool_name(*name); fit != *name)
                    tools.long_names.emplace(std::move(fit), *name);
    tools.ids = call_ids_in(request);
    return tools;
}

std::string_view MessagesTools::restore_name(std::string_view upstream_name) const {
    const auto name = long_names.find(upstream_name);
    return name == long_names.end() ? upstream_name : std::string_view(name->second);
}

}  // namespace ravo::protocol
