// The tools of one Responses request, with the client's and the upstream's name for each.
//
// Chat Completions upstreams only know functions with simple names. Each tool is declared to them
// as such a function, with a name that no other tool in the request has (its upstream name).
// Answers must contain the client's own name again, so that the client can run the tool.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>

#include "core/json.hpp"

namespace ravo::protocol {

// The client's name for a tool.
struct ToolName {
    std::string name;
    std::string name_space;  // empty for a tool outside of all namespaces

    auto operator<=>(const ToolName&) const = default;
};

// The form that a call must have, so that the client can run it.
enum class ToolKind {
    Function,  // with JSON arguments
    Custom,    // with free text
    Search     // the client's search for further tools
};

struct DeclaredTool {
    ToolName client;
    ToolKind kind = ToolKind::Function;
    json::value parameters;  // the schema that the upstream got
};

// What the conversion of the answer needs to know about the request.
struct ChatToolMeta {
    std::map<std::string, DeclaredTool, std::less<>> tools;  // by the upstream's name
    std::map<ToolName, std::string> upstream_names;          // upstream's name by client's name
    bool has_declared_tools = false;  // true even if none of them could be declared to the upstream
    bool command_mode = false;        // the upstream refuses tools (command_mode.hpp)
    bool are_calls_cut = false;       // the output limit has cut call after call
};

// Declares one tool of `tools`, and adds its declaration for the upstream to `chat_tools`.
void push_response_tool_as_chat(const json::value& tool, std::string_view name_space,
                                json::array& chat_tools, ChatToolMeta& meta);
// Declares the tools that a client has loaded later. They are among the items of `input`. Returns
// whether there were such items.
bool collect_input_declared_tools(const json::value& input, json::array& chat_tools,
                                  ChatToolMeta& meta);

// Upstreams accept tool names of up to 64 characters. In a longer name, a number replaces the
// middle. The same name always gets the same number.
std::string fit_tool_name(std::string_view name);

// Returns an id that every upstream accepts. Chat upstreams give calls ids of any form, and
// Messages upstreams refuse some of their characters.
std::string fit_call_id(std::string_view id);
// Returns an id of nine letters or digits, as Mistral wants it. The same `id` always gives the same
// result.
std::string short_call_id(std::string_view id);

// Returns the upstream's name for a tool in a call that a client sends again. Without a namespace,
// this is the tool outside of all namespaces, or else the only tool with that name. A tool that was
// not declared keeps its name.
std::string upstream_tool_name(const ToolName& client, const ChatToolMeta& meta);
// Returns the client's name for a tool that an upstream calls.
ToolName restore_tool_name(std::string_view upstream_name, const ChatToolMeta& meta);
ToolKind tool_kind(std::string_view upstream_name, const ChatToolMeta& meta);

// Returns the trimmed `name` of a tool or a call, or of its `function`. Returns an empty text when
// there is none.
std::string_view non_empty_name(const json::value& tool);

// Gives every tool call of a conversation an id of its own.
class CallIds {
public:
    // Returns `id`, with a number added if another call already has this id.
    std::string take(const std::string& id);

private:
    std::unordered_set<std::string> taken_;
    std::map<std::string, std::size_t> repeats_;
};
// Returns the ids of all calls in a request of any protocol, as taken.
CallIds call_ids_in(const json::value& request);

}  // namespace ravo::protocol
