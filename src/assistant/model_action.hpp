// What a reply of the model is: a command to run, an answer for the user, or neither.
//
// The model has no tools but one shell command in a code block. It is told to write a sentence or
// two, then the command, and nothing behind it. A reply of that form is an action. Any other is an
// answer: its commands are explained to the user, and none of them runs by itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace ravo::assistant {

struct RunCommand {
    std::string prose;
    std::string command;
    std::string text;  // both, as they were written
};
struct FinalReply {
    std::string text;                           // with its code blocks
    std::optional<std::string> explained = {};  // the command, where the text has no other block
};
// Neither: what is wrong with it, and what it says nevertheless.
struct Unusable {
    enum class Flaw { Empty, SafetyLabels, ToolCall, UnclosedCommand } flaw = Flaw::Empty;
    std::string text = {};
};
using ModelAction = std::variant<RunCommand, FinalReply, Unusable>;

ModelAction parse_model_action(std::string_view reply);

}  // namespace ravo::assistant
