/*
 * Declares the tools of a Responses request as Chat Completions functions and translates names
 * between the two sides. push_response_tool_as_chat chooses by type, and whatever it accepts ends
 * in declare, which picks a unique upstream name and extends the upstream's list and both maps of
 * ChatToolMeta together. upstream_tool_name, restore_tool_name and tool_kind just read that state,
 * so the declarations must come first, and their order decides who gets a contested name. The
 * remaining functions fit names and call ids to the limits of upstreams and keep call ids apart.
 */
#include "gateway/protocol/tool_names.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;
namespace log = core::log;

// Returns the first value that is not null. Clients send null when they mean "none".
const json::value* first_given(std::initializer_list<const json::value*> values) {
    // The order of the arguments is their rank. A null pointer and a JSON null both pass the turn
    // to the next one.
    for (const auto* value : values)
        if (value && !value->is_null()) return value;
    return nullptr;
}

// The result points into `tool` and is valid only as long as that is. A null result makes
// push_response_tool_as_chat skip a tool of an unknown type.
const json::value* schema_of(const json::value& tool) {
    return first_given({find(&tool, "parameters"), find(&tool, "input_schema"),
                        find(&tool, "function", "parameters")});
}

json::value text_parameter(std::string_view name, std::string_view description) {
    json::object property{{"type", "string"}};
    // An empty description is left out instead of being sent as an empty member.
    if (!description.empty()) property["description"] = description;
    return json::object{{"properties", json::object{{name, std::move(property)}}},
                        {"required", json::array{json::string(name)}},
                        {"type", "object"}};
}

// `create` in `goals` gives `goals__create`. The length is not limited here, so names for the
// upstream still go through fit_tool_name.
std::string flat_name(const ToolName& client) {
    return client.name_space.empty() ? client.name : client.name_space + "__" + client.name;
}

// Returns the first namespace that declares a tool with this name, if there is one.
auto first_in_a_namespace(const std::string& name, const ChatToolMeta& meta) {
    // The map sorts by name and then by namespace, following the member order of ToolName. The
    // empty namespace sorts first, so upper_bound steps over a tool outside of all namespaces.
    // What follows may be a tool with another name, hence the comparison.
    const auto tool = meta.upstream_names.upper_bound({name, ""});
    return tool != meta.upstream_names.end() && tool->first.name == name
               ? tool
               : meta.upstream_names.end();
}

// Declares a tool to the upstream. If a tool is declared twice, the first declaration counts.
void declare(DeclaredTool tool, json::value description, json::array& chat_tools,
             ChatToolMeta& meta) {
    // Refers into `tool`, which therefore must not be moved before the last use of `client`.
    const ToolName& client = tool.client;
    if (meta.upstream_names.contains(client)) return;
    const std::string flat = flat_name(client);
    std::string upstream = fit_tool_name(flat);
    // Different client names can flatten to one text: `a__b` without a namespace and `b` in `a`.
    // The later one becomes `a__b__2`, or `a__b__3` if that is taken too. Each attempt is fitted
    // anew, and since fit_tool_name keeps the end of a long name, the number survives.
    for (int n = 2; meta.tools.contains(upstream); ++n) {
        log::warning("展平名碰撞，改用带序号的唯一上游名",
                     {{"tool", client.name}, {"collided", upstream}});
        upstream = fit_tool_name(flat + "__" + std::to_string(n));
    }
    // Must run before this tool enters upstream_names, or the search would find the tool itself.
    if (!client.name_space.empty() &&
        first_in_a_namespace(client.name, meta) != meta.upstream_names.end())
        log::warning("同名工具出现在多个 namespace，历史工具名改写将保守跳过",
                     {{"tool", client.name}});
    // The schema is copied, because `tool` keeps its own in meta.
    chat_tools.push_back(
        json::object{{"function", json::object{{"description", std::move(description)},
                                               {"name", upstream},
                                               {"parameters", tool.parameters}}},
                     {"type", "function"}});
    // Copies `upstream`, which the next line moves away. Filling both maps together keeps each
    // upstream name traceable to its client name.
    meta.upstream_names.emplace(client, upstream);
    meta.tools.emplace(std::move(upstream), std::move(tool));
}

void declare_function(const json::value& tool, std::string_view name_space, json::array& chat_tools,
                      ChatToolMeta& meta) {
    const auto* schema = schema_of(tool);
    const auto* description =
        first_given({find(&tool, "description"), find(&tool, "function", "description")});
    // A function without a schema is declared as one that takes an object without properties.
    declare({{std::string(non_empty_name(tool)), std::string(name_space)},
             ToolKind::Function,
             schema ? *schema : json::object{{"properties", json::object()}, {"type", "object"}}},
            description ? *description : "", chat_tools, meta);
}

// Declares a custom tool, which takes text in a form of its own, often with a grammar. The upstream
// gets a function with one text parameter, and the whole declaration in its description.
void declare_custom(const json::value& tool, std::string_view name_space, json::array& chat_tools,
                    ChatToolMeta& meta) {
    std::string description(as_text(find(&tool, "description")).value_or(""));
    if (!description.empty()) description += "\n\n";
    // Sorted members give the same text for the same declaration, in whatever order the client
    // wrote them.
    description += "Original tool definition:\n" + core::write_sorted(tool);
    declare({{std::string(non_empty_name(tool)), std::string(name_space)},
             ToolKind::Custom,
             text_parameter("input", "Raw string input for the original custom tool.")},
            json::value(description), chat_tools, meta);
}

void declare_tool_search(const json::value& tool, json::array& chat_tools, ChatToolMeta& meta) {
    const auto* description = first_given({find(&tool, "description")});
    const auto* schema = first_given({find(&tool, "parameters")});
    // The name is fixed and outside of all namespaces, so declare ignores a second search tool in
    // the same request.
    declare({{"tool_search", ""}, ToolKind::Search, schema ? *schema : text_parameter("query", "")},
            description ? *description : "Search and load tools for the current task.", chat_tools,
            meta);
}

// Returns a number for a text. Two different texts hardly ever have the same number.
template <class Number>
Number fingerprint(std::string_view text, Number start, Number factor) {
    // The bytes must be unsigned. Where char is signed, bytes above 127 would turn negative and
    // change the number. An unsigned `Number` wraps around on overflow, which is well defined.
    for (const unsigned char c : text) start = (start ^ c) * factor;
    return start;
}

}  // namespace

void push_response_tool_as_chat(const json::value& tool, std::string_view name_space,
                                json::array& chat_tools, ChatToolMeta& meta) {
    const std::string_view type = as_text(find(&tool, "type")).value_or("unknown");
    const std::string_view name = non_empty_name(tool);
    if (type == "function") {
        if (!name.empty()) declare_function(tool, name_space, chat_tools, meta);
    } else if (type == "custom") {
        if (!name.empty()) declare_custom(tool, name_space, chat_tools, meta);
    } else if (type == "namespace") {
        // Namespaces can be nested, and the outer name goes in front. For `b` inside `a`, the
        // children get the namespace `a__b`, so a function `c` there is `a__b__c` upstream.
        const std::string_view own = core::trim(as_text(find(&tool, "name")).value_or(""));
        const std::string inner =
            flat_name({std::string(own.empty() ? "namespace" : own), std::string(name_space)});
        const auto* children = find(&tool, "tools");
        if (!children) children = find(&tool, "children");
        if (const auto* list = as_array(children))
            for (const auto& child : *list)
                push_response_tool_as_chat(child, inner, chat_tools, meta);
    } else if (type == "tool_search") {
        declare_tool_search(tool, chat_tools, meta);
    } else if (!name.empty() && schema_of(tool)) {
        // A tool of an unknown type is still usable as a function if it has a name and a schema. A
        // missing `type` ends up here as well.
        log::warning("未识别的 Responses 工具类型已降级为 function",
                     {{"tool_type", type}, {"tool_name", name}});
        declare_function(tool, name_space, chat_tools, meta);
    } else {
        log::warning("跳过无 schema 的未识别工具类型（hosted 工具由客户端自管）",
                     {{"tool_type", type}});
    }
}

bool collect_input_declared_tools(const json::value& input, json::array& chat_tools,
                                  ChatToolMeta& meta) {
    bool found = false;
    if (const auto* object = core::as_object(&input)) {
        const auto type = as_text(find(&input, "type"));
        const auto* tools = as_array(find(&input, "tools"));
        if (tools && (type == "tool_search_output" || type == "additional_tools")) {
            // Set even if the list is empty or none of its tools can be declared, as the caller
            // asks about the items and not about the tools.
            found = true;
            for (const auto& tool : *tools) push_response_tool_as_chat(tool, "", chat_tools, meta);
        }
        for (const auto& member : *object)
            found |= collect_input_declared_tools(member.value(), chat_tools, meta);
    } else if (const auto* list = as_array(&input)) {
        for (const auto& element : *list)
            found |= collect_input_declared_tools(element, chat_tools, meta);
    }
    return found;
}

std::string fit_tool_name(std::string_view name) {
    constexpr std::size_t kLongest = 64, kStart = 11;
    if (name.size() <= kLongest) return std::string(name);
    // Covers the whole name, so names that differ only in the dropped middle still get different
    // numbers, with rare exceptions.
    const auto number = fingerprint<std::uint32_t>(name, 2166136261, 16777619);
    // The cut counts bytes and can split a character, so bytes are dropped until the rest is valid
    // UTF-8. The end below is treated alike.
    std::string_view start = name.substr(0, kStart);
    while (!core::is_utf8(start)) start.remove_suffix(1);
    std::string fit = fmt::format("{}_{:08x}_", start, number);
    // Fills up to the limit: 11 bytes of start, 10 for the number with its underscores, and 43 of
    // the end make 64.
    std::string_view end = name.substr(name.size() - (kLongest - fit.size()));
    while (!core::is_utf8(end)) end.remove_prefix(1);
    return fit.append(end);
}

std::string fit_call_id(std::string_view id) {
    std::string fit(id);
    // Works byte by byte, so a character of three bytes becomes three underscores and the length
    // stays the same.
    for (char& c : fit) {
        const bool fits = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                          (c >= '0' && c <= '9') || c == '_' || c == '-';
        if (!fits) c = '_';
    }
    return fit.empty() ? "call" : fit;
}

std::string short_call_id(std::string_view id) {
    constexpr std::size_t kLength = 9;
    constexpr std::string_view kCharacters =
        "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    // An id that already has the form is kept, so applying the function twice changes nothing.
    if (id.size() == kLength && id.find_first_not_of(kCharacters) == id.npos)
        return std::string(id);
    auto number = fingerprint<std::uint64_t>(id, 14695981039346656037u, 1099511628211u);
    std::string fit;
    // Writes the number in base 62, lowest digit first. The loop counts characters and does not
    // stop at zero, so a small number is padded with `a` to the full length.
    for (; fit.size() < kLength; number /= kCharacters.size())
        fit += kCharacters[number % kCharacters.size()];
    return fit;
}

std::string upstream_tool_name(const ToolName& client, const ChatToolMeta& meta) {
    const auto& names = meta.upstream_names;
    // The order of these checks matters. An exact match comes first, so a tool outside of all
    // namespaces wins over one of the same name inside.
    if (const auto exact = names.find(client); exact != names.end()) return exact->second;
    if (!client.name_space.empty()) return fit_tool_name(flat_name(client));
    // The client may have sent the upstream's name itself, such as `goals__create`, which then
    // stays.
    if (meta.tools.contains(client.name)) return client.name;
    const auto tool = first_in_a_namespace(client.name, meta);
    if (tool == names.end()) return fit_tool_name(client.name);
    // Tools with the same name are neighbours in the map, so one look at the next entry shows
    // whether the name is ambiguous. If only `goals` has `create`, the result is `goals__create`.
    // If `notes` has it too, the name stays `create`.
    const auto other = std::next(tool);
    const bool ambiguous = other != names.end() && other->first.name == client.name;
    return ambiguous ? client.name : tool->second;
}

ToolName restore_tool_name(std::string_view upstream_name, const ChatToolMeta& meta) {
    // A name that was never declared goes back to the client unchanged and without a namespace.
    const auto tool = meta.tools.find(upstream_name);
    return tool == meta.tools.end() ? ToolName{std::string(upstream_name), ""}
                                    : tool->second.client;
}

ToolKind tool_kind(std::string_view upstream_name, const ChatToolMeta& meta) {
    const auto tool = meta.tools.find(upstream_name);
    // The declaration decides before the usual names do, so a `shell` declared as a function stays
    // a function.
    if (tool != meta.tools.end()) return tool->second.kind;
    // Models call these tools when only an earlier turn has declared tools.
    const bool usual_custom = upstream_name == "apply_patch" || upstream_name == "write_stdin" ||
                              upstream_name == "shell" || upstream_name == "exec";
    return usual_custom && !meta.has_declared_tools ? ToolKind::Custom : ToolKind::Function;
}

// The result is a view into `tool`, so it must be copied if it has to outlive that. A blank `name`
// counts as missing.
std::string_view non_empty_name(const json::value& tool) {
    const auto name = core::trim(as_text(find(&tool, "name")).value_or(""));
    return name.empty() ? core::trim(as_text(find(&tool, "function", "name")).value_or("")) : name;
}

std::string CallIds::take(const std::string& id) {
    // The count per id goes on from the last attempt, so many repeats do not start over at 1.
    // Taking `a` twice gives `a` and `a_1`. If another call already owns `a_1`, the second `a`
    // becomes `a_2`.
    std::string own = id;
    while (!taken_.insert(own).second) own = id + "_" + std::to_string(++repeats_[id]);
    return own;
}

// Reads three forms: `tool_calls` of Chat messages, `tool_use` blocks in `content`, and Responses
// items whose type ends in `_call`. Results are left out, since they repeat the id of their call
// and would count as duplicates.
CallIds call_ids_in(const json::value& request) {
    CallIds ids;
    const auto take = [&](const json::value& call, const char* member) {
        ids.take(text_of(&call, member));
    };
    const auto take_all = [&](const json::value& message) {
        const auto* members = core::as_object(&message);
        if (!members) return;
        // Long conversations have many messages, so each is read only once.
        for (const auto& [name, value] : *members) {
            if (name == "type" && as_text(&value).value_or("").ends_with("_call"))
                take(message, "call_id");
            const bool has_calls = name == "tool_calls", has_blocks = name == "content";
            const auto* list = has_calls || has_blocks ? as_array(&value) : nullptr;
            for (std::size_t i = 0; list && i < list->size(); ++i)
                if (has_calls || as_text(find(&(*list)[i], "type")) == "tool_use")
                    take((*list)[i], "id");
        }
    };
    // If `input` is a plain text, there is no list and nothing is taken from it.
    for (const char* place : {"messages", "input"})
        if (const auto* messages = as_array(find(&request, place)))
            for (const auto& message : *messages) take_all(message);
    return ids;
}

}  // namespace ravo::protocol
