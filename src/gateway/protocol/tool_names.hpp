// The tools of one Responses request, with their names at the client and at the upstream.
//
// Chat Completions upstreams only know functions with flat names. Each tool is declared to them as
// such a function, under a name that is unique in the request (its upstream name). In answers, the
// client needs its own name back to run the tool.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// A tool as the client names it.
struct ToolName {
    std::string name;
    std::string name_space;  // empty for a tool declared outside of any namespace

    auto operator<=>(const ToolName&) const = default;
};

// What a call has to look like for the client to run it.
enum class ToolKind {
    Function,  // with JSON arguments
    Custom,    // with free text
    Search     // the client's search for further tools
};

struct DeclaredTool {
    ToolName client;
    ToolKind kind = ToolKind::Function;
    json::value parameters;  // the schema that the upstream was given
};

// What the conversion of the answer needs to know about the request.
struct ChatToolMeta {
    std::map<std::string, DeclaredTool, std::less<>> tools;  // by upstream name
    std::map<ToolName, std::string> upstream_names;          // the way back
    bool has_declared_tools = false;  // also when none of them could be declared upstream
    bool command_mode = false;        // the upstream refuses tools (command_mode.hpp)
};

// Declares one tool of `tools`: appends what the upstream is told to `chat_tools`.
void push_response_tool_as_chat(const json::value& tool, std::string_view name_space,
                                json::array& chat_tools, ChatToolMeta& meta);
// Declares the tools that a client loaded later, which stand among the items of `input`.
// True when there were such items.
bool collect_input_declared_tools(const json::value& input, json::array& chat_tools,
                                  ChatToolMeta& meta);

// Upstreams take tool names of up to 64 characters. In a longer name, a number replaces the middle:
// always the same number for the same name.
std::string fit_tool_name(std::string_view name);

// Chat upstreams give calls ids of any form; Messages upstreams refuse some of their characters.
std::string fit_call_id(std::string_view id);
// Mistral wants ids of nine letters or digits. The same id always gets the same ones.
std::string short_call_id(std::string_view id);

// For calls that a client replays. Without a namespace, the tool declared outside of any is meant,
// else the only one of that name. An undeclared tool keeps its name.
std::string upstream_tool_name(const ToolName& client, const ChatToolMeta& meta);
// For calls that an upstream makes.
ToolName restore_tool_name(std::string_view upstream_name, const ChatToolMeta& meta);
ToolKind tool_kind(std::string_view upstream_name, const ChatToolMeta& meta);

// The trimmed `name` of a tool or a call, or that of its `function`; empty when there is none.
std::string_view non_empty_name(const json::value& tool);

// Gives every tool call of a conversation an id of its own.
class CallIds {
public:
    // `id`, with a number behind it when another call has it already.
    std::string take(const std::string& id);

private:
    std::set<std::string> taken_;
    std::map<std::string, std::size_t> repeats_;
};

}  // namespace ravo::protocol
