// The tools of one Responses request, and the names they go by on either side.
//
// A Chat Completions upstream knows functions with flat names and nothing else. Declaring a tool
// here makes such a function of it, finds it a name that is unique in the request (its upstream
// name), and remembers how the client calls it: the answer must name the client's own tool, or the
// client cannot run it.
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

// What the way back needs to know about a converted request.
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

// Upstreams take tool names of up to 64 characters. A longer one loses its middle and gets a number
// instead that tells it from others, always the same.
std::string fit_tool_name(std::string_view name);

// Chat upstreams give calls ids of any form; Messages upstreams refuse some of their characters.
std::string fit_call_id(std::string_view id);

// For calls that a client replays. One that leaves out the namespace means the tool declared
// outside of any, else the only one of that name; what nobody declared keeps its name.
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
