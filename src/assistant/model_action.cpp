#include "assistant/model_action.hpp"

#include <algorithm>

#include "assistant/cleaning.hpp"
#include "assistant/code_fences.hpp"
#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

constexpr std::size_t kLongestCommand = 16000, kLongestProse = 300;  // characters

std::string_view trim_command(std::string_view command) {
    constexpr std::string_view kByteOrderMark = "\uFEFF";
    command = core::trim(command);
    while (command.starts_with(kByteOrderMark)) command.remove_prefix(kByteOrderMark.size());
    while (command.ends_with(kByteOrderMark)) command.remove_suffix(kByteOrderMark.size());
    return core::trim(command);
}

// Finds the first call of a tool that only other programs have. Returns its place in the text
// without code blocks, or `npos`. Calls in inline code don't count.
std::size_t find_tool_call(std::string_view text) {
    const std::string lower = core::ascii_lower(outside_code_blocks(text));
    std::size_t first = std::string::npos;
    for (const std::string_view call :
         {"<|tool_call", "tool_call_start", "tool_call_end", "<tool_call", "</tool_call>",
          "<function_calls>", "<invoke name=", "<function=", "<|python_tag|>", "[tool_calls]",
          "tool▁call", "write(path=", "read(path=", "search_replace(", "apply_patch("}) {
        std::size_t found = lower.find(call);
        while (found != lower.npos && is_inline_code(lower, found))
            found = lower.find(call, found + 1);
        first = std::min(first, found);
    }
    return first;
}

// Whether the whole text is a call that the model has written as JSON.
bool is_written_call(std::string_view text) {
    if (!text.starts_with('{')) return false;
    const auto call = core::parse_json(text);
    return call && core::find(&*call, "name") &&
           (core::find(&*call, "arguments") || core::find(&*call, "parameters"));
}

// A command that is the only code block of a text, with the words around it.
struct OnlyCommand {
    std::string before, command, behind;
    bool is_closed;

    // A quoted command is none that the model wants to run.
    bool has_form_of_action() const {
        return core::count_characters(before) <= kLongestProse && !before.ends_with('>') &&
               behind.empty();
    }
    bool can_run() const {
        return is_closed && !command.empty() && core::count_characters(command) <= kLongestCommand;
    }
};

std::optional<OnlyCommand> find_only_command(std::string_view text) {
    const auto blocks = code_blocks(text);
    if (blocks.size() != 1 || !blocks[0].is_command) return std::nullopt;
    return OnlyCommand{std::string(core::trim(text.substr(0, blocks[0].begin))),
                       std::string(trim_command(blocks[0].body)),
                       std::string(core::trim(text.substr(blocks[0].end))), blocks[0].is_closed};
}

}  // namespace

ModelAction parse_model_action(std::string_view reply) {
    using Flaw = Unusable::Flaw;
    if (is_safety_only_reply(reply)) return Unusable{Flaw::SafetyLabels};
    const std::string text = clean_final_reply(reply);
    const auto only = find_only_command(text);
    if (only && only->has_form_of_action()) {
        if (only->can_run()) return RunCommand{only->before, only->command, text};
        if (!only->is_closed) return Unusable{Flaw::UnclosedCommand, text};
        return Unusable{Flaw::Empty, only->before};
    }
    if (const std::size_t call = find_tool_call(text); call != std::string::npos)
        return Unusable{Flaw::ToolCall,
                        clean_final_reply(outside_code_blocks(text).substr(0, call))};
    if (is_written_call(text)) return Unusable{Flaw::ToolCall};
    if (text.empty()) return Unusable{};
    if (only && only->can_run()) return FinalReply{text, only->command};
    return FinalReply{text};
}

}  // namespace ravo::assistant
