// Tools for models that have none.
//
// Some upstreams refuse every request that declares tools. Then the gateway asks again without
// them and teaches the model a markup for commands; what the model writes in it, or failing that in
// shell code fences, reaches the client as calls of its own shell tool.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// Tells the user why there is markup in the answer; begins every answer in command mode.
inline constexpr std::string_view kCommandModeNotice =
    "当前模型不支持函数调用，已切换命令模式 / Function calling unsupported; switched to command "
    "mode.";

// Whether an upstream's error says that it takes no tools.
bool tools_unsupported_hint(std::string_view upstream_error);

// Rewrites a Chat request for a model without tools: no declarations, calls and results of the
// history as text, and the markup explained.
void prepare_chat_body_for_command_mode(json::value& body, const ChatToolMeta& meta);

struct CommandModeOutput {
    std::string text;  // what is left for the user to read
    std::vector<StreamedToolCall> calls;
};
// The calls get ids that begin with `id_prefix`.
CommandModeOutput materialize_command_mode_output(std::string_view answer,
                                                  std::string_view id_prefix,
                                                  const ChatToolMeta& meta);

}  // namespace ravo::protocol
