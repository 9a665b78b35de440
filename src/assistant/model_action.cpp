#include "assistant/model_action.hpp"

#include <algorithm>

#include "assistant/cleaning.hpp"
#include "assistant/code_fences.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

constexpr std::size_t kLongestCommand = 16000;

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

}  // namespace

ModelAction parse_model_action(std::string_view reply) {
    using Flaw = Unusable::Flaw;
    if (is_safety_only_reply(reply)) return Unusable{Flaw::SafetyLabels};
    const std::string labelless = strip_safety_lines(reply);
    const std::string_view text = core::trim(labelless);
    if (const auto fence = extract_fence(text)) {
        const std::string_view command = trim_command(fence->command);
        std::string prose = clean_prose_of_command(fence->prose);
        if (command.empty() || core::count_characters(command) > kLongestCommand)
            return Unusable{Flaw::Empty, std::move(prose)};
        return RunCommand{std::move(prose), std::string(command)};
    }
    std::string answer = clean_final_reply(text);
    if (has_unclosed_fence(text)) return Unusable{Flaw::UnclosedCommand, std::move(answer)};
    if (const std::size_t call = find_tool_call(text); call != std::string::npos)
        return Unusable{Flaw::ToolCall,
                        clean_final_reply(outside_code_blocks(text).substr(0, call))};
    if (answer.empty()) return Unusable{};
    return FinalReply{std::move(answer)};
}

}  // namespace ravo::assistant
