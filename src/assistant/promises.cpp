#include "assistant/promises.hpp"

#include <algorithm>
#include <cctype>
#include <optional>

#include "assistant/code_fences.hpp"
#include "assistant/sentences.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

// Returns the plan in a sentence such as "OK, I'll create the file", or nothing when the sentence
// announces no plan. The sentence must be in lower case.
std::optional<std::string_view> behind_intention(std::string_view sentence) {
    while (take_beginning(
        sentence,
        {" ",     "-",      "*",         ",",      "，",    "、",   "~",    "～",      "好的",
         "好",    "嗯",     "行",        "没问题", "当然",  "可以", "收到", "明白",    "接下来",
         "现在",  "首先",   "先",        "那",     "稍等",  "ok",   "sure", "alright", "all right",
         "great", "got it", "of course", "now",    "first", "next", "then", "so "})) {
    }
    // This list has no "我会" alone, because "我会写诗" means "I can write poems".
    if (take_beginning(sentence,
                       {"我先",   "我来",    "我这就",  "我马上",        "我现在",        "我会先",
                        "我会在", "我会把",  "我将",    "我去",          "我帮你",        "我给你",
                        "我为你", "我要",    "我再",    "我准备",        "让我",          "正在",
                        "i'll ",  "i will ", "let me ", "i'm going to ", "i am going to "}))
        return sentence;
    const bool looks = core::contains_any(sentence.substr(0, std::string_view("我看一下").size()),
                                          {"我看看", "我看一", "我查一", "我查查"});
    return looks ? std::optional(sentence) : std::nullopt;
}

// Returns the place of the first word for making something, in Chinese or English.
std::size_t find_making(std::string_view plan) {
    return find_first(plan,
                      {"创建", "新建", "写", "生成", "保存", "creat", "writ", "generat", "sav"});
}

// Returns the place of the first word that announces a text and no work, as in "我先说说怎么安装".
std::size_t find_telling(std::string_view plan) {
    return find_first(plan, {"建议", "推荐", "解释", "介绍", "说", "讲", "总结", "汇报", "explain",
                             "summar", "sum up", "recap", "show you", "tell you"});
}

// Whether the plan needs a command, for example to read a file.
bool is_work(std::string_view plan) {
    const std::string_view clause = plan.substr(0, plan.find("，"));
    if (core::contains(clause, "了")) return false;  // "我给你写了三个版本" tells what is done
    std::string_view words = plan;                   // in English, the verb comes first
    while (take_beginning(
        words, {"\n", " ", "- ", "1. ", "now ", "just ", "first ", "quickly ", "then ", "also ",
                "go ahead and ", "start by ", "begin by ", "take a "})) {
    }
    if (find_making(words) == 0 ||
        take_beginning(
            words, {"check", "look",    "read",  "run",    "open", "search", "install", "download",
                    "delet", "remov",   "updat", "edit",   "fix",  "list ",  "listing", "build",
                    "fetch", "inspect", "scan",  "explor", "mov",  "renam",  "copy",    "set up"}))
        return true;
    const std::size_t work = std::min(
        find_first(clause, {"创建", "新建", "写", "生成", "保存"}),
        find_first(clause, {"看看", "看一", "看下", "查看", "查一", "查查", "查询", "检查", "读取",
                            "读一", "搜索", "搜一", "修改", "改一", "改成", "改掉", "删",   "安装",
                            "下载", "运行", "执行", "跑一", "打开", "启动", "搭建"}));
    return work < find_telling(clause);
}

// Returns the names of files in a text. "Node.js" is a product and "example.com" a website, so they
// don't count.
std::vector<std::string> file_names(std::string_view text) {
    std::vector<std::string> names;
    const auto is_part = [](char c) {
        return std::isalnum(static_cast<unsigned char>(c)) || core::contains("_-./~", {&c, 1});
    };
    for (std::size_t at = 0; at < text.size(); ++at) {
        const std::size_t begin = at;
        while (at < text.size() && is_part(text[at])) ++at;
        const auto name = core::trim_end(text.substr(begin, at - begin), '.');
        const std::size_t dot = name.rfind('.');
        if (dot == std::string_view::npos || dot + 2 >= name.size() || name.size() > dot + 6 ||
            !std::isalpha(static_cast<unsigned char>(name[dot + 1])) ||
            core::contains(name.substr(dot), "/"))
            continue;
        const std::string kind = core::ascii_lower(name.substr(dot + 1));
        const bool is_product = kind == "js" && std::isupper(static_cast<unsigned char>(name[0]));
        const bool is_place = kind == "com" || kind == "org" || kind == "net" || kind == "io";
        // A Chinese file name can't be told from the words around it. It becomes an empty name.
        const bool is_cut = begin > 0 && static_cast<unsigned char>(text[begin - 1]) >= 0x80;
        if (!is_product && !is_place) names.emplace_back(dot == 0 && is_cut ? "" : name);
    }
    return names;
}

bool is_offer(std::string_view sentence) {
    return sentence.ends_with("?") || sentence.ends_with("？") ||
           core::contains_any(sentence,
                              {"如果", "的话", "告诉我", "需要时", " if ", " once ", " when you"});
}

// Returns the part of a plan that is still to be done. After "I'll do this:", that is the list
// below. After "I'll write a poem: ..." or "Let me sum up: ...", nothing is left, because the text
// is already there.
std::string_view behind_colon(std::string_view plan) {
    const std::size_t colon = find_first(plan, {":", "："});
    if (colon == std::string_view::npos) return plan;
    const std::size_t line = plan.find('\n', colon);
    const bool is_list =
        line != std::string_view::npos && core::trim(plan.substr(colon, line - colon)).size() < 4;
    const std::string_view above = plan.substr(0, colon);
    const bool is_told = is_work(above) || core::contains(above, "了") ||
                         find_telling(above) != std::string_view::npos;
    return is_list && !is_told ? plan.substr(line) : "";
}

}  // namespace

bool speaks_of_file(std::string_view text) {
    return core::contains_any(text, {"文件", "file"}) || !file_names(text).empty();
}

bool announces_work(std::string_view reply) {
    const std::string text = simplified(outside_code_blocks(reply));
    const bool has_code = next_code_block(reply).has_value();
    const auto all = sentences(text);
    bool is_last = !core::trim(reply).ends_with("```");
    for (auto sentence = all.rbegin(); sentence != all.rend(); ++sentence) {
        const auto plan = behind_intention(*sentence);
        if (plan && !is_offer(*sentence) && is_work(behind_colon(*plan))) {
            const bool makes_file =
                find_making(*plan) != std::string_view::npos && speaks_of_file(*plan);
            if (is_last || (makes_file && !has_code)) return true;
        }
        if (!core::contains_any(*sentence, {"稍等", "稍候", "moment", "wait", "hang on"}))
            is_last = false;
    }
    return false;
}

std::vector<std::string> claimed_files(std::string_view reply) {
    constexpr std::size_t kShort = 100;  // characters; a longer reply names its files
    std::vector<std::string> files;
    const std::string text = outside_code_blocks(reply);
    for (const std::string_view sentence : sentences(text)) {
        const std::string simple = simplified(sentence);
        const std::size_t done = find_first(simple, {"已写",
                                                     "已创建",
                                                     "已新建",
                                                     "已生成",
                                                     "已保存",
                                                     "已完成",
                                                     "已经写",
                                                     "已经创建",
                                                     "已经新建",
                                                     "已经生成",
                                                     "已经保存",
                                                     "写好了",
                                                     "建好了",
                                                     "做好了",
                                                     "创建了",
                                                     "写入完成",
                                                     "创建完成",
                                                     "都创建好",
                                                     "搞定",
                                                     "i've created",
                                                     "i have created",
                                                     "i created",
                                                     "i've written",
                                                     "i've saved",
                                                     "has been created",
                                                     "has been written",
                                                     "has been saved",
                                                     "created successfully",
                                                     "files are ready",
                                                     "file is ready",
                                                     "page is ready",
                                                     "all done"});
        if (done == std::string_view::npos) continue;
        // A condition is no claim. "写好了 a.txt 后，运行它" means "run it once a.txt is written".
        const std::string_view behind = std::string_view(simple).substr(done);
        if (core::contains_any(simple.substr(0, done),
                               {"会", "后", "就", "如果", "是否", "你已", "when ", "after ",
                                "once ", "if ", "until "}) ||
            behind.substr(0, behind.find("，")).ends_with("后"))
            continue;
        // After "The mail is written:", the next lines are the mail itself. File names in these
        // lines count only when the first line speaks of files.
        const std::size_t line = sentence.find('\n');
        const bool lists_files = core::contains_any(sentence.substr(0, line), {"文件", "file"});
        const auto names = file_names(lists_files ? sentence : sentence.substr(0, line));
        files.insert(files.end(), names.begin(), names.end());
        if (names.empty() && lists_files && core::count_characters(reply) < kShort)
            files.emplace_back();
    }
    return files;
}

}  // namespace ravo::assistant
