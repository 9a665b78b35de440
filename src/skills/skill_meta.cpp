#include "skills/skill_meta.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "core/files.hpp"
#include "core/text.hpp"
#include "takeover/yaml.hpp"

namespace ravo::skills {
namespace {

struct FrontMatter {
    std::optional<std::string> name;
    std::optional<std::string> description;
    std::vector<std::string> triggers;  // as they are written in the file
};

std::string_view trim_quotes(std::string_view text) {
    text = core::trim(text);
    for (const char quote : {'"', '\''}) {
        while (text.starts_with(quote)) text.remove_prefix(1);
        text = core::trim_end(text, quote);
    }
    return core::trim(text);
}

bool is_trigger_key(std::string_view key) {
    constexpr std::array<std::string_view, 8> kKeys = {
        "trigger",     "triggers",    "keywords",     "触发词",
        "when_to_use", "when-to-use", "triggerwords", "trigger_words"};
    return std::ranges::find(kKeys, key) != kKeys.end();
}

void add_triggers(std::string value, std::vector<std::string>& triggers) {
    for (const auto* separator : {";", "|", "、", "，", "；"})
        value = core::replace_all(std::move(value), separator, ",");
    for (const auto piece : core::split(value, ',')) triggers.emplace_back(core::trim(piece));
}

// Reads lines that are not valid YAML, such as "description: Fill: forms". Each line is one value,
// or one item of a list.
FrontMatter read_lines(std::string_view text) {
    FrontMatter front;
    std::string list;  // the key of the list to which the next items belong
    for (std::string_view line : core::split(text, '\n')) {
        line = core::trim(line);
        if (line.starts_with("- ")) {
            if (is_trigger_key(list)) front.triggers.emplace_back(line.substr(2));
            continue;
        }
        const auto colon = line.find(':');
        if (colon == line.npos) continue;
        const std::string key = core::lower(core::trim(line.substr(0, colon)));
        const std::string value(trim_quotes(line.substr(colon + 1)));
        list = value.empty() ? key : "";
        if (value.empty()) continue;
        if (key == "name" && !front.name)
            front.name = value;
        else if (key == "description" && !front.description)
            front.description = value;
        else if (is_trigger_key(key))
            add_triggers(value, front.triggers);
    }
    return front;
}

std::string one_line(std::string_view text) {
    std::vector<std::string> lines;
    for (const auto line : core::split(text, '\n'))
        if (const auto words = core::trim(line); !words.empty()) lines.emplace_back(words);
    return core::join(lines, " ");
}

// Returns nothing when the text is not valid YAML.
std::optional<FrontMatter> read_yaml(std::string_view text) {
    constexpr std::size_t kLongest = 64 << 10;
    if (text.size() > kLongest) return std::nullopt;
    const auto yaml = takeover::parse_foreign_yaml(text);
    const auto* members = yaml ? yaml->if_object() : nullptr;
    if (!members) return std::nullopt;
    FrontMatter front;
    for (const auto& member : *members) {
        const json::value written_key(member.key());
        const std::string key = core::lower(*takeover::yaml_text(&written_key));
        const auto value = takeover::yaml_text(&member.value());
        const auto* list = member.value().if_array();
        const std::string line = one_line(value.value_or(""));
        if (is_trigger_key(key) && list) {
            for (const auto& item : *list)
                front.triggers.emplace_back(takeover::yaml_text(&item).value_or(""));
        } else if (line.empty()) {
            continue;
        } else if (is_trigger_key(key)) {
            add_triggers(line, front.triggers);
        } else if (key == "name" && !front.name) {
            front.name = line;
        } else if (key == "description" && !front.description) {
            front.description = line;
        }
    }
    return front;
}

// Returns the text between the "---" at the beginning of the file and the next line "---".
std::optional<FrontMatter> find_front_matter(std::string_view text) {
    constexpr std::string_view kFence = "---";
    if (!text.starts_with(kFence)) return std::nullopt;
    text.remove_prefix(kFence.size());
    for (std::size_t end = text.find('\n'); end != text.npos; end = text.find('\n', end + 1)) {
        const std::string_view rest = text.substr(end + 1);
        if (core::trim(rest.substr(0, rest.find('\n'))) != kFence) continue;
        // With the line end, which may be "\r\n": half of it would make the text no YAML.
        const std::string_view front = text.substr(0, end + 1);
        const auto yaml = read_yaml(front);
        return yaml ? yaml : read_lines(front);
    }
    return std::nullopt;
}

// The title of the text and the first line below it.
struct Opening {
    std::optional<std::string> title;
    std::optional<std::string> words;
};

Opening find_opening(std::string_view text) {
    Opening opening;
    for (std::string_view line : core::split(text, '\n')) {
        line = core::trim(line);
        if (line.starts_with("# ")) {
            if (!opening.title) opening.title = core::trim(line.substr(2));
        } else if (opening.title && !line.empty() && !line.starts_with('#')) {
            opening.words = line;
            break;
        }
    }
    return opening;
}

std::vector<std::string> usable_triggers(const std::vector<std::string>& given) {
    constexpr std::size_t kMost = 12, kLongest = 40;
    std::vector<std::string> triggers;
    for (const auto& raw : given) {
        const std::string trigger(trim_quotes(raw));
        if (trigger.empty() || trigger.size() > kLongest) continue;
        if (std::ranges::find(triggers, trigger) != triggers.end()) continue;
        triggers.push_back(trigger);
        if (triggers.size() == kMost) break;
    }
    return triggers;
}

std::vector<std::string> suggestions_for(const SkillMeta& meta, bool has_front_matter,
                                         std::string_view text) {
    constexpr std::size_t kEnough = 20;
    std::vector<std::string> suggestions;
    if (!has_front_matter)
        suggestions.emplace_back(
            "缺少 YAML frontmatter：建议补 name / description / triggers，Agent 才能判断何时调用");
    if (!meta.description)
        suggestions.emplace_back("description 为空：建议用一句话写清「做什么 + 何时用」");
    else if (const auto length = core::count_characters(*meta.description); length < kEnough)
        suggestions.push_back(
            fmt::format("description 仅 {} 字：建议补充适用场景、输入与边界", length));
    if (meta.triggers.empty())
        suggestions.emplace_back(
            "未声明触发词：建议补 triggers 字段（如 triggers: 生成周报, 总结会议）");
    if (!text.starts_with("## ") && !core::contains(text, "\n## "))
        suggestions.emplace_back(
            "SKILL.md 缺少 ## 分节：建议用「## 步骤 / ## 示例」结构化，长技能更易被完整执行");
    return suggestions;
}

}  // namespace

core::Result<SkillMeta> parse_skill_meta(const std::filesystem::path& skill_md) {
    constexpr std::uintmax_t kLargest = 4 << 20;  // agents read the whole file, too
    const std::string failure = fmt::format("无法读取 {}", skill_md.string());
    std::error_code error;
    if (const auto size = std::filesystem::file_size(skill_md, error); !error && size > kLargest)
        return core::Error{failure, "too large"};
    const auto file = core::read_file(skill_md);
    if (!file) return core::wrap(failure, file.error());
    if (!core::is_utf8(*file)) return core::Error{failure, "not UTF-8"};
    // Editors on Windows put a byte order mark before the text.
    constexpr std::string_view kByteOrderMark = "\uFEFF";
    std::string_view text = *file;
    if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());

    const auto front = find_front_matter(text);
    const auto opening = find_opening(text);
    const std::string folder = core::to_utf8(skill_md.parent_path().filename().string());
    SkillMeta meta;
    meta.name = folder.empty() ? "skill" : folder;
    if (opening.title) meta.name = *opening.title;
    meta.description = opening.words;
    if (front) {
        if (front->name) meta.name = *front->name;
        if (front->description) meta.description = front->description;
        meta.triggers = usable_triggers(front->triggers);
    }
    meta.suggestions = suggestions_for(meta, front.has_value(), text);
    return meta;
}

}  // namespace ravo::skills
