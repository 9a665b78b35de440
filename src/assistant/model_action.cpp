#include "assistant/model_action.hpp"

#include "assistant/cleaning.hpp"
#include "assistant/code_fences.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

using core::ascii_lower;
using core::contains;
using core::contains_any;

constexpr std::size_t kLongestCommand = 16000;

std::string_view trim_command(std::string_view command) {
    constexpr std::string_view kByteOrderMark = "\uFEFF";
    command = core::trim(command);
    while (command.starts_with(kByteOrderMark)) command.remove_prefix(kByteOrderMark.size());
    while (command.ends_with(kByteOrderMark)) command.remove_suffix(kByteOrderMark.size());
    return core::trim(command);
}

}  // namespace

ModelAction parse_model_action(std::string_view reply) {
    const std::string labelless = strip_safety_lines(reply);
    const std::string_view text = core::trim(labelless);
    if (text.empty()) return Unusable{};
    if (const auto fence = extract_fence(text)) {
        const std::string_view command = trim_command(fence->command);
        if (command.empty() || core::count_characters(command) > kLongestCommand) return Unusable{};
        return RunCommand{scrub_assistant_prose(fence->prose), std::string(command)};
    }
    if (looks_like_unsupported_tools(text) || has_unclosed_fence(text) ||
        looks_like_plan_without_command(text) || looks_like_false_completion(text) ||
        looks_like_hollow_ack(text))
        return Unusable{};
    std::string answer = clean_final_reply(text);
    if (answer.empty()) return Unusable{};
    return FinalReply{std::move(answer)};
}

bool looks_like_unsupported_tools(std::string_view text) {
    return contains_any(ascii_lower(text), {"<|tool_call", "tool_call_start", "tool_call_end",
                                            "<tool_call", "</tool_call>", "write(path=",
                                            "read(path=", "search_replace(", "apply_patch("});
}

bool looks_like_false_completion(std::string_view text) {
    if (extract_fence(text)) return false;
    return contains_any(
               text, {"✅", "已完成", "搞定", "写入完成", "都创建好了", "全部文件已", "均已按照"}) ||
           contains_any(ascii_lower(text), {"all done", "created successfully", "files are ready"});
}

bool looks_like_hollow_ack(std::string_view text) {
    if (extract_fence(text)) return false;
    const std::string lower = ascii_lower(text);
    const std::size_t length = core::count_characters(text);
    const bool remembers = contains_any(text, {"我记住了", "记下来了"}) ||
                           contains_any(lower, {"i've remembered", "i remembered",
                                                "i'll remember that", "i'll keep that in mind"});
    const bool stands_by = contains_any(text, {"随时准备动手", "接下来有什么事"});
    const bool received = length < 100 && contains(text, "收到") && contains(text, "记住");
    const bool offers =
        contains_any(lower, {"if you'd like a full", "just say the word", "want me to show",
                             "want the full", "let me know if you want"}) ||
        contains_any(text, {"要我整理成表", "做成表格吗"}) ||
        (contains(text, "需要完整") && contains(text, "再说"));
    const bool only_gist = length < 320 && contains(lower, "here's the gist");
    return remembers || stands_by || received || offers || only_gist;
}

bool looks_like_plan_without_command(std::string_view text) {
    if (extract_fence(text)) return false;
    const std::string lower = ascii_lower(text);
    if (contains_any(lower, {"先读",        "再创建",      "然后创建",        "再写",
                             "马上创建",    "创建 txt",    "创建个",          "写个",
                             "写入",        "写文件",      "让我先写",        "我先写",
                             "我来写",      "我来创建",    "创建一个",        "创建一份",
                             "写一个",      "写一份",      "html文件",        "html 文件",
                             ".html",       "单文件",      "自包含",          "let me",
                             "i'll create", "i'll write",  "i will create",   "i will write",
                             "first read",  "then create", "going to create", "going to write",
                             "create a",    "write a",     "write an"}))
        return true;
    return core::count_characters(text) < 160 &&
           contains_any(lower, {"我先", "按规范", "接下来", "我会", "我来", "i'll", "i will"});
}

}  // namespace ravo::assistant
