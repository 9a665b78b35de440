// What a reply of the model asks for: a command to run, the end of the turn, or another try.
//
// The model has no tools but one shell command in a code block.
#pragma once

#include <string>
#include <string_view>
#include <variant>

namespace ravo::assistant {

struct RunCommand {
    std::string prose;
    std::string command;
};
struct FinalReply {
    std::string text;
};
// Neither: what is wrong with it, and what it says nevertheless.
struct Unusable {
    enum class Flaw { Empty, SafetyLabels, ToolCall, UnclosedCommand } flaw = Flaw::Empty;
    std::string text = {};
};
using ModelAction = std::variant<RunCommand, FinalReply, Unusable>;

ModelAction parse_model_action(std::string_view reply);

}  // namespace ravo::assistant
