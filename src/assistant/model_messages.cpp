#include "assistant/model_messages.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/mark.hpp"
#include "assistant/places.hpp"
#include "assistant/shell_run.hpp"
#include "assistant/user_words.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

using core::find;

constexpr std::size_t kMostHistory = 24, kMostCharacters = 48000;
constexpr std::size_t kOldOutput = 800, kNewOutput = 12000;
// A picture counts as this many characters at most. So it doesn't push the history out of the
// request.
constexpr std::size_t kImageWeight = 4000;

json::value chat_message(std::string_view role, json::array parts) {
    return json::object{{"role", role}, {"content", std::move(parts)}};
}
json::value chat_message(std::string_view role, std::string_view text) {
    return json::object{{"role", role}, {"content", text}};
}

std::string_view role_of(const json::value& message) {
    return core::as_text(find(&message, "role")).value_or("");
}

// Adds the content of `next` to `message`. Two texts become one text. If one of them has a picture,
// the content becomes a list of parts.
void append_content(json::value& message, const json::value& next) {
    json::value& content = message.as_object()["content"];
    const json::value& more = next.as_object().at("content");
    if (content.is_string() && more.is_string()) {
        content.as_string().append("\n\n").append(more.as_string());
        return;
    }
    const auto parts_of = [](const json::value& content) -> json::array {
        if (content.is_array()) return content.as_array();
        return json::array{json::object{{"type", "text"}, {"text", content}}};
    };
    json::array parts = parts_of(content);
    for (json::value& part : parts_of(more)) parts.push_back(std::move(part));
    content = std::move(parts);
}

std::size_t estimate_message_chars(const json::value& message) {
    const json::value* content = find(&message, "content");
    if (const auto text = core::as_text(content)) return core::count_characters(*text);
    std::size_t sum = 0;
    if (const auto* parts = core::as_array(content))
        for (const auto& part : *parts) {
            sum += core::count_characters(core::as_text(find(&part, "text")).value_or(""));
            const auto url = core::as_text(find(&part, "image_url", "url"));
            sum += std::min(url.value_or("").size(), kImageWeight);
        }
    return sum;
}

// Returns an answer and the commands that ran for it, in the form in which the model writes them.
std::string assistant_model_text_limited(std::string text, const std::vector<MeStep>& steps,
                                         std::size_t most_output, std::string_view mark) {
    text = without_mark(std::move(text), mark);
    for (const MeStep& step : steps) {
        if (const auto note = core::trim(step.note); !note.empty())
            text.append(text.empty() ? "" : "\n\n").append(without_mark(std::string(note), mark));
        const std::string exit = step.stopped     ? "stopped by the user"
                                 : step.timed_out ? "timeout"
                                 : step.exit_code ? std::to_string(*step.exit_code)
                                                  : "none";
        const std::string ran = fmt::format("{}\n```\nexit: {}\n{}", step.command, exit,
                                            prune_shell_output(step.output, most_output).text);
        text += fmt::format("\n```bash {}\n{}", mark, without_mark(ran, mark));
    }
    return text;
}

// Returns nothing for an empty message.
std::optional<json::value> history_message(const MeMessage& message, std::string_view mark,
                                           bool zh) {
    if (message.role == "assistant") {
        auto text = assistant_model_text_limited(message.content, message.steps, kOldOutput, mark);
        if (core::trim(text).empty()) return std::nullopt;
        return chat_message("assistant", text);
    }
    const std::string text = without_mark(std::string(core::trim(message.content)), mark);
    if (message.role != "user" || (text.empty() && message.images.empty())) return std::nullopt;
    if (message.images.empty()) return chat_message("user", text);
    json::array parts = {
        {{"type", "text"}, {"text", text.empty() ? say(zh, "（见图）", "(see image)") : text}}};
    for (const MeImage& image : message.images) {
        const std::string url = fmt::format("data:{};base64,{}", image.media_type, image.data);
        parts.push_back(json::object{{"type", "image_url"}, {"image_url", {{"url", url}}}});
    }
    return chat_message("user", std::move(parts));
}

json::array tail_messages(const std::vector<MeStep>& steps, const std::vector<std::string>& nudges,
                          std::string_view mark, bool zh) {
    json::array tail;
    if (!steps.empty()) {
        tail.push_back(
            chat_message("assistant", assistant_model_text_limited({}, steps, kNewOutput, mark)));
        tail.push_back(chat_message(
            "user",
            say(zh,
                "请根据上面的命令结果继续。若有「写后核对」输出，先据此确认文件内容是否正确。做完了"
                "就用与用户相同的语言、整段同一种语言直接给出完整答案：禁止中英夹杂、禁止输出思考过"
                "程、禁止假装记住、禁止待命、禁止反问要不要展示；不要重复已经成功的命令。",
                "Continue from the command output above. If there is a verify-write step, use it "
                "to confirm file contents. When done, answer fully in one language matching the "
                "user: no mixed languages, no chain-of-thought, no fake remembering, no standby, "
                "no asking whether to show results; do not repeat commands that already worked.")));
    }
    if (!nudges.empty()) tail.push_back(chat_message("user", core::join(nudges, "\n\n")));
    return tail;
}

}  // namespace

json::array model_messages(std::string_view system_prompt, const std::vector<MeMessage>& messages,
                           const std::vector<MeStep>& steps, const std::vector<std::string>& nudges,
                           std::string_view mark, bool zh) {
    const json::array tail = tail_messages(steps, nudges, mark, zh);
    std::size_t used = 0;
    for (const auto& message : tail) used += estimate_message_chars(message);

    std::vector<json::value> newest_first;
    const std::size_t oldest = messages.size() - std::min(messages.size(), kMostHistory);
    for (std::size_t i = messages.size(); i > oldest; --i) {
        auto message = history_message(messages[i - 1], mark, zh);
        if (!message) continue;
        used += estimate_message_chars(*message);
        if (!newest_first.empty() && used > kMostCharacters) break;
        newest_first.push_back(std::move(*message));
    }

    json::array talk(newest_first.rbegin(), newest_first.rend());
    talk.insert(talk.end(), tail.begin(), tail.end());
    json::array result = {chat_message("system", system_prompt)};
    for (json::value& message : talk) {
        const bool is_first = result.size() == 1;
        if (is_first && role_of(message) != "user") continue;
        if (role_of(message) == role_of(result.back()))
            append_content(result.back(), message);
        else
            result.push_back(std::move(message));
    }
    return result;
}

std::string newest_request(const std::vector<MeMessage>& messages) {
    const auto newest =
        std::find_if(messages.rbegin(), messages.rend(), [](const MeMessage& message) {
            return message.role == "user" && intake(message.content) == Intake::Text;
        });
    return newest == messages.rend() ? "" : newest->content;
}

}  // namespace ravo::assistant
