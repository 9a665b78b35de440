// Helpers for tests of the conversions. They declare tools like a client, judge a request like a
// strict Chat Completions upstream, and read an answer like a strict client.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>

#include "core/json.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// Returns what the gateway knows after a Responses request with these tools.
inline ChatToolMeta declare_tools(std::initializer_list<const char*> tools) {
    ChatToolMeta meta;
    meta.has_declared_tools = true;
    // The conversion needs a list to write to, but the list is dropped at the end. Only `meta` is
    // returned.
    json::array chat_tools;
    for (const char* tool : tools)
        push_response_tool_as_chat(core::parse_json(tool).value(), "", chat_tools, meta);
    return meta;
}

// Returns a Chat event stream with `count` tool calls, all with the same number.
inline std::string stream_of_calls(int count) {
    std::string events;
    // With a count of 2 the ids are c0 and c1, while the index stays 0. A reader that tells calls
    // apart by index alone would join them into one.
    for (int i = 0; i < count; ++i)
        events += R"(data: {"choices":[{"delta":{"tool_calls":[{"index":0,"id":"c)" +
                  std::to_string(i) +
                  R"(","function":{"name":"run","arguments":"{}"}}]}}]})"
                  "\n\n";
    return events + "data: [DONE]\n\n";
}

// Returns why a strict upstream would refuse this Chat body, or an empty text if it would accept
// it.
inline std::string refusal_of(const json::value& body) {
    using core::as_array;
    using core::as_text;
    using core::find;
    const auto at = [](std::string_view why, const json::value& where) {
        return std::string(why) + ": " + core::write_sorted(where);
    };

    // The names are collected first, because the check of `tool_choice` below looks them up.
    std::set<std::string, std::less<>> declared;
    if (const auto* tools = find(&body, "tools")) {
        // A missing `tools` member is fine, but an empty list is refused like a value that is no
        // list.
        if (!as_array(tools) || as_array(tools)->empty()) return "tools without a tool";
        for (const auto& tool : *as_array(tools)) {
            const auto name = as_text(find(&tool, "function", "name")).value_or("");
            if (as_text(find(&tool, "type")) != "function" || name.empty() ||
                !core::as_object(find(&tool, "function", "parameters")))
                return at("not a function", tool);
            if (!declared.emplace(name).second) return at("tool declared twice", tool);
        }
    }
    if (const auto* choice = find(&body, "tool_choice")) {
        if (declared.empty()) return "tool_choice without tools";
        const auto name = as_text(find(choice, "function", "name"));
        // A plain text such as "auto" passes once a tool is declared. An object has to name one of
        // the tools, and an object without a name fails too, because empty names were refused
        // above.
        if (choice->is_object() && !declared.contains(name.value_or("")))
            return at("tool_choice names no declared tool", *choice);
    }
    if (declared.empty() && find(&body, "parallel_tool_calls"))
        return "parallel_tool_calls without tools";

    const auto* messages = as_array(find(&body, "messages"));
    if (!messages || messages->empty()) return "no messages";
    // `ids` keeps the call ids of the whole body, `unanswered` only those that still wait for a
    // result. A result takes its id out of `unanswered`, so a second result for the same call is
    // refused.
    std::set<std::string, std::less<>> ids, unanswered;
    for (const auto& message : *messages) {
        const auto role = as_text(find(&message, "role")).value_or("");
        if (role == "tool") {
            const auto id = unanswered.find(as_text(find(&message, "tool_call_id")).value_or(""));
            if (id == unanswered.end()) return at("answers no call of the message before", message);
            unanswered.erase(id);
            continue;
        }
        // Results may come in any order, but nothing else may come before the last of them. After
        // calls c1 and c2 and a result for c1, a message of the user is refused because c2 still
        // waits.
        if (!unanswered.empty()) return at("a call has no answer before this", message);
        if (role != "system" && role != "developer" && role != "user" && role != "assistant")
            return at("unknown role", message);
        const auto* calls = find(&message, "tool_calls");
        if (!calls) continue;
        if (role != "assistant" || !as_array(calls) || as_array(calls)->empty())
            return at("no place for calls", message);
        for (const auto& call : *as_array(calls)) {
            const std::string id(as_text(find(&call, "id")).value_or(""));
            // Ids are compared across all messages, so a later turn can't use the id of an earlier
            // one again.
            if (id.empty() || !ids.insert(id).second) return at("no id of its own", call);
            const auto* function = find(&call, "function");
            // The two members have to be the name and the arguments, so a `namespace` that was
            // left in the function is refused.
            if (as_text(find(&call, "type")) != "function" || !function ||
                function->get_object().size() != 2 ||
                as_text(find(function, "name")).value_or("").empty())
                return at("not a call", call);
            // The arguments are a text that must itself parse as an object: `{}` passes and `[]`
            // does not.
            const auto arguments =
                core::parse_json(as_text(find(function, "arguments")).value_or(""));
            if (!arguments || !arguments->is_object()) return at("arguments are no object", call);
            unanswered.insert(id);
        }
    }
    // The loop notices open calls only when another message follows. Calls at the very end are
    // caught here.
    return unanswered.empty() ? "" : "the last calls have no answer";
}

// Returns why an upstream would refuse this Chat body if its model can't call functions.
inline std::string refusal_without_tools(const json::value& body) {
    // The presence of a member is enough to refuse the body, even if its list is empty. Old calls
    // and results in the messages are refused as well, and what is left must still pass the
    // general checks.
    for (const char* member : {"tools", "tool_choice", "parallel_tool_calls"})
        if (core::find(&body, member)) return std::string(member) + " is not supported";
    if (const auto* messages = core::as_array(core::find(&body, "messages")))
        for (const auto& message : *messages)
            if (core::find(&message, "tool_calls") ||
                core::as_text(core::find(&message, "role")) == "tool")
                return "tools is not supported: " + core::write_sorted(message);
    return refusal_of(body);
}

// Checks a stream of Responses like a careful client, and returns the final response.
inline json::value final_response(std::string_view events) {
    using core::as_text;
    using core::find;
    EXPECT_TRUE(events.ends_with("\n\ndata: [DONE]\n\n"));
    // Null means "not seen yet" for both: `opened` is taken from the first event and `response`
    // from the event that ends the stream.
    json::value opened, response;
    std::map<std::uint64_t, std::string> open;  // item ids by output index
    std::uint64_t last_number = 0;
    for (const auto& line : SseLineParser().push(events)) {
        // Passes over `event:` lines and the [DONE] mark, since neither gives data that starts
        // with a brace.
        if (!data_of_line(line).starts_with('{')) continue;
        const auto event = core::parse_json(data_of_line(line)).value();
        EXPECT_TRUE(response.is_null()) << "after the end: " << line;
        const std::uint64_t number = *core::as_count(find(&event, "sequence_number"));
        // Equal numbers are accepted. Only a number that goes back fails.
        EXPECT_GE(number, last_number) << line;
        last_number = number;
        const auto type = *as_text(find(&event, "type"));
        // Both sides agree only when the first event is `response.created` and no later event is.
        EXPECT_EQ(type == "response.created", opened.is_null()) << line;
        if (opened.is_null()) opened = event.at("response");
        const auto index = core::as_count(find(&event, "output_index"));
        const auto* id = find(&event, "item_id");
        // Some events carry the id as `item_id` and others inside `item`, so both places are read.
        const auto item_id = as_text(id ? id : find(&event, "item", "id"));
        // An item must be added under an output index that no earlier item had. Entries are never
        // removed, so an index stays bound to its item, and later events with that index must name
        // the same id.
        if (type == "response.output_item.added") {
            EXPECT_TRUE(open.emplace(*index, *item_id).second) << line;
        } else if (index) {
            EXPECT_EQ(open[*index], item_id) << line;
        }
        if (type == "response.completed" || type == "response.incomplete" ||
            type == "response.failed")
            response = event.at("response");
    }
    // The response that ends the stream must be the one that the first event opened.
    EXPECT_EQ(response.at("id"), opened.at("id"));
    return response;
}

}  // namespace ravo::protocol
