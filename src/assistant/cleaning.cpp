#include "assistant/cleaning.hpp"

#include <algorithm>
#include <optional>
#include <utility>

#include "assistant/code_fences.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

constexpr auto npos = std::string_view::npos;

struct Thinking {
    std::size_t begin, end;
};

constexpr std::string_view kTags[] = {"<think>", "<thinking>", "<reasoning>",
                                      "<redacted_reasoning>", "<thought>"};

// Returns "</think>" for "<think>".
std::string closing(std::string_view tag) {
    return "</" + std::string(tag.substr(1));
}

// Returns the next piece of thinking between tags. Without a closing tag, the thinking goes on to
// the end of the text.
std::optional<Thinking> next_tagged_thinking(std::string_view text, std::string_view lower,
                                             std::size_t from) {
    for (std::size_t at = from; (at = text.find('<', at)) != npos; ++at) {
        for (const std::string_view tag : kTags) {
            const bool exact = text.substr(at, tag.size()) == tag;
            // Some models write "<THINK>" in capitals. They also put empty lines before the answer.
            if (!exact && (tag != kTags[0] || lower.substr(at, tag.size()) != tag)) continue;
            if (is_inline_code(text, at)) break;  // the text only explains the tag
            std::size_t end = lower.find(closing(tag), at);
            if (end == npos) return Thinking{at, text.size()};
            end += closing(tag).size();
            if (!exact) end = std::min(text.find_first_not_of("\r\n", end), text.size());
            return Thinking{at, end};
        }
    }
    return std::nullopt;
}

// Some servers leave out the opening tag of the thinking. Returns where the answer begins after
// such thinking, or 0 when there is none.
std::size_t end_of_untagged_thinking(std::string_view text, std::string_view lower) {
    const auto opened = next_tagged_thinking(text, lower, 0);
    auto block = next_code_block(text);
    std::size_t answer = 0;
    for (std::size_t at = lower.find("</"); at < (opened ? opened->begin : npos);
         at = lower.find("</", at + 1)) {
        while (block && block->end <= at) block = next_code_block(text, block->end);
        if (block && block->is_closed && block->begin < at) continue;
        for (const std::string_view tag : kTags)
            if (lower.substr(at).starts_with(closing(tag)) && !is_inline_code(text, at))
                answer = at + closing(tag).size();
    }
    return answer;
}

std::string without_tagged_thinking(std::string_view text) {
    text.remove_prefix(end_of_untagged_thinking(text, core::ascii_lower(text)));
    const std::string lower = core::ascii_lower(text);
    std::string result;
    std::size_t at = 0;
    auto thinking = next_tagged_thinking(text, lower, 0);
    auto block = next_code_block(text);
    while (thinking) {
        if (block && block->begin < thinking->begin) {
            result += text.substr(at, block->end - at);
            at = block->end;
        } else {
            result += text.substr(at, thinking->begin - at);
            at = thinking->end;
        }
        block = next_code_block(text, at);
        if (thinking->begin < at) thinking = next_tagged_thinking(text, lower, at);
    }
    return result += text.substr(at);
}

// Returns "thinking:" for a line such as "**Thinking:**".
std::string title_of(std::string_view line) {
    std::string title = core::replace_all(core::ascii_lower(line), "：", ":");
    std::erase_if(title, [](char c) { return c == '*' || c == '#'; });
    return std::string(core::trim(title));
}

std::string_view without_thinking_section(std::string_view text) {
    constexpr std::string_view kThinking[] = {
        "thinking:", "thinking process:", "reasoning:", "思考:", "思考过程:", "推理:"};
    constexpr std::string_view kAnswer[] = {
        "answer:", "final answer:", "response:", "回答:", "答复:"};
    const auto lines = core::split(text, '\n');
    if (!core::is_one_of(title_of(lines[0]), kThinking)) return text;
    const auto answer = std::ranges::find_if(
        lines, [&](std::string_view line) { return core::is_one_of(title_of(line), kAnswer); });
    return answer == lines.end() ? text : text.substr(answer->end() - text.begin());
}

bool is_safety_label(std::string_view line) {
    const std::string lower = core::ascii_lower(core::trim(line));
    return lower.starts_with("user safety:") || lower.starts_with("response safety:") ||
           lower.starts_with("safety categor");
}

}  // namespace

std::string strip_thinking_blocks(std::string_view text) {
    const std::string lines = core::replace_all(std::string(text), "\r\n", "\n"),
                      untagged = without_tagged_thinking(lines);
    return std::string(core::trim(without_thinking_section(core::trim(untagged))));
}

std::string_view without_safety_labels(std::string_view text) {
    text = core::trim(text);
    while (is_safety_label(text.substr(0, text.find('\n'))))
        text = core::trim(text.substr(std::min(text.find('\n'), text.size())));
    while (is_safety_label(text.substr(text.rfind('\n') + 1)))
        text = core::trim(text.substr(0, text.rfind('\n')));
    return text;
}

std::string ended_early(std::string_view answer, std::string_view reason) {
    const std::string cleaned = strip_thinking_blocks(answer);
    return cleaned + (cleaned.empty() ? "" : "\n\n— ") + std::string(reason);
}

}  // namespace ravo::assistant
