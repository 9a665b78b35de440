#include "assistant/model_action.hpp"

#include <algorithm>

#include "assistant/cleaning.hpp"
#include "assistant/code_fences.hpp"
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

// Where a call of a tool begins that other programs have. Code that an answer shows is none.
std::size_t find_tool_call(std::string_view text) {
    const std::string lower = core::ascii_lower(outside_code_blocks(text));
    std::size_t first = std::string::npos;
    for (const std::string_view call :
         {"<|tool_call", "tool_call_start", "tool_call_end", "<tool_call", "</tool_call>",
          "write(path=", "read(path=", "search_replace(", "apply_patch("}) {
        const std::size_t found = lower.find(call);
        if (found != lower.npos && (found == 0 || lower[found - 1] != '`'))
            first = std::min(first, found);
    }
    return first;
}

// What an action has in front of its command, if this is one.
std::optional<std::string> prose_of_action(std::string_view text, const CodeBlock& command) {
    const auto before = core::trim(text.substr(0, command.begin));
    const auto behind = core::trim(text.substr(command.end));
    if (!behind.empty() || core::count_characters(before) > kLongestProse) return std::nullopt;
    return std::string(before);
}

}  // namespace

ModelAction parse_model_action(std::string_view reply) {
    using Flaw = Unusable::Flaw;
    if (is_safety_only_reply(reply)) return Unusable{Flaw::SafetyLabels};
    const std::string text = clean_final_reply(reply);
    const auto blocks = code_blocks(text);
    const bool has_one_command = blocks.size() == 1 && blocks[0].is_command;
    const std::string command(has_one_command ? trim_command(blocks[0].body) : "");
    const bool can_run = has_one_command && blocks[0].is_closed && !command.empty() &&
                         core::count_characters(command) <= kLongestCommand;

    if (has_one_command)
        if (auto prose = prose_of_action(text, blocks[0])) {
            if (can_run) return RunCommand{std::move(*prose), command};
            if (blocks[0].is_closed) return Unusable{Flaw::Empty, std::move(*prose)};
            return Unusable{Flaw::UnclosedCommand, text};
        }
    if (const std::size_t call = find_tool_call(text); call != std::string::npos)
        return Unusable{Flaw::ToolCall,
                        clean_final_reply(outside_code_blocks(text).substr(0, call))};
    if (text.empty()) return Unusable{};
    return FinalReply{text, can_run ? std::optional(command) : std::nullopt};
}

}  // namespace ravo::assistant
