// Lets models run commands although their upstream refuses tools.
//
// The gateway asks again without tools and explains a markup for commands to the model. The client
// gets commands in this markup as calls of its own shell tool. If there are none, code blocks for a
// shell count as commands.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// The first line of every answer in command mode. It tells users why the answer contains markup.
inline constexpr std::string_view kCommandModeNotice =
    "当前模型不支持函数调用，已切换命令模式 / Function calling unsupported; switched to command "
    "mode.";

// Whether an upstream's error says that it doesn't support tools.
bool tools_unsupported_hint(std::string_view upstream_error);

// Rewrites a Chat request: removes the tools, turns earlier calls and results into text, and
// explains the markup.
void prepare_chat_body_for_command_mode(json::value& body, const ChatToolMeta& meta);

struct CommandModeOutput {
    std::string text;  // the answer without its commands
    std::vector<StreamedToolCall> calls;
};
// The ids of the calls begin with `id_prefix`.
CommandModeOutput materialize_command_mode_output(std::string_view answer,
                                                  std::string_view id_prefix,
                                                  const ChatToolMeta& meta);

}  // namespace ravo::protocol
