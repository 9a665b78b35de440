// What a reply of the model asks for: a command to run, the end of the turn, or another try.
//
// The model has no tools but one shell command in a code block. Replies that promise something and
// do nothing are told by their phrases.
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
struct Unusable {};
using ModelAction = std::variant<RunCommand, FinalReply, Unusable>;

ModelAction parse_model_action(std::string_view reply);

// Calls of tools that other programs have.
bool looks_like_unsupported_tools(std::string_view text);
// "I'll remember that", or an offer to show what was asked for.
bool looks_like_hollow_ack(std::string_view text);
bool looks_like_plan_without_command(std::string_view text);
bool looks_like_false_completion(std::string_view text);

}  // namespace ravo::assistant
