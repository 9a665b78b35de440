// What a reply of the model is: a command to run, an answer for the user, or neither.
//
// The model's only tool is a shell command in a code block. The system prompt tells it to write a
// sentence or two, then the command, and nothing behind it. A reply of that form is an action.
// Every other reply is an answer: it explains commands to the user, and none of them runs by
// itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace ravo::assistant {

struct RunCommand {
    std::string prose;
    std::string command;
    std::string text;  // the whole reply
};
struct FinalReply {
    std::string text;                           // with its code blocks
    std::optional<std::string> explained = {};  // a command that is its only code block
};
// Neither: what is wrong with it, and what it says nevertheless.
struct Unusable {
    enum class Flaw { Empty, SafetyLabels, ToolCall, UnclosedCommand } flaw = Flaw::Empty;
    std::string text = {};
};
using ModelAction = std::variant<RunCommand, FinalReply, Unusable>;

ModelAction parse_model_action(std::string_view reply);

}  // namespace ravo::assistant
