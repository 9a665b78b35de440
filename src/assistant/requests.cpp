#include "assistant/requests.hpp"

#include <algorithm>

#include "assistant/promises.hpp"
#include "assistant/sentences.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

const Words kRequests = {"请",       "麻烦",       "帮我",       "给我",     "你能",
                         "你可以",   "能不能",     "能否",       "能",       "please ",
                         "can you ", "could you ", "would you ", "will you "};
const Words kFillers = {" ",    ",",    "小ra", "xiaora", "hey ",  "再",
                        "然后", "现在", "先",   "now ",   "then ", "just "};
// "能删 a.txt 吗" only asks whether deleting does harm. "能写个页面吗" asks for a page.
const Words kDoubts = {"请问", "能删", "能直接删", "能不能删", "能不能直接删", "能否删"};

// Removes the words at the beginning that only make a request polite. Returns whether there were
// any.
bool take_request(std::string_view& clause) {
    bool is_request = false;
    for (bool more = true; more && find_first(clause, kDoubts) != 0;) {
        const bool requests = take_beginning(clause, kRequests);
        is_request |= requests;
        more = requests || take_beginning(clause, kFillers);
    }
    return is_request;
}

bool ends_like_question(std::string_view sentence) {
    for (const std::string_view end :
         {"?",      "？",     "吗",       "呢",       "什么",     "意思",     "怎么弄",   "怎么办",
          "怎么做", "怎么搞", "怎么写",   "怎么用",   "怎么操作", "怎么解决", "怎么处理", "哪个",
          "哪里",   "多少",   "什么命令", "哪条命令", "哪个命令", "什么办法"})
        if (sentence.ends_with(end)) return true;
    return false;
}

// Many people leave out the question mark: "do i need to install docker".
bool begins_like_question(std::string_view sentence) {
    return take_beginning(sentence, {"do i ", "do we ", "does ", "did ", "is ", "are ", "should i ",
                                     "can i ", "有没有", "是不是", "是否"});
}

// "发布 npm 包的命令" asks for a command. "执行上面的命令" doesn't.
bool asks_for_instructions(std::string_view sentence) {
    const bool names_them = sentence.ends_with("的命令") || sentence.ends_with("的步骤") ||
                            sentence.ends_with("的用法") || sentence.ends_with("的方法");
    if (names_them)
        return !core::contains_any(sentence,
                                   {"执行", "运行", "按", "里的", "面的", "中的", "才的"});
    return core::contains_any(sentence, {"give me the command", "give me a command"}) ||
           take_beginning(sentence, {"command to ", "command for ", "commands to ", "commands for ",
                                     "steps to ", "any way to ", "best way to "});
}

// Whether the user wants to learn something: "please explain it", "give me an example".
bool asks_for_lesson(std::string_view sentence) {
    if (sentence.ends_with("区别")) return true;
    const bool wants_example =
        core::contains_any(sentence, {"例子", "示例", "an example", "examples"});
    take_request(sentence);
    return take_beginning(sentence, {"explain", "describe", "tell me", "show me", "teach me",
                                     "difference between ", "解释", "介绍", "说明", "讲", "举",
                                     "教", "用一句话解释"}) ||
           (wants_example &&
            take_beginning(sentence, {"给个", "给一", "给几", "来个", "来一", "一", "个", "give me",
                                      "example", "an example", "some examples"}));
}

bool asks_how_or_what(std::string_view sentence) {
    return ends_like_question(sentence) || begins_like_question(sentence) ||
           asks_for_instructions(sentence) || asks_for_lesson(sentence) ||
           core::contains_any(sentence,
                              {"怎么", "怎样", "如何", "什么", "啥", "干嘛", "谁", "哪", "多少",
                               "要不要", "how to ", "how do ", "how can ", "how i "}) ||
           take_beginning(sentence, {"how ", "what", "which ", "why ", "when ", "where ", "who "});
}

const Words kTelling = {"看",       "查",    "找",    "说",      "讲",
                        "告诉",     "解释",  "介绍",  "分析",    "怎",
                        "如何",     "什么",  "tell",  "explain", "show",
                        "describe", "check", "look",  "find",    "help me understand",
                        "how",      "what",  "which", "why",     "where"};
const Words kChanging = {
    "写",     "创建",  "新建",   "生成",    "保存",     "做",    "建",      "改",      "修",
    "删",     "装",    "安装",   "下载",    "更新",     "升级",  "运行",    "执行",    "启动",
    "发布",   "提交",  "部署",   "清",      "停",       "杀",    "结束",    "合并",    "把",
    "转成",   "加",    "跑",     "creat",   "writ",     "sav",   "generat", "make ",   "do ",
    "add ",   "put ",  "chang",  "fix",     "edit",     "delet", "remov",   "install", "updat",
    "upgrad", "run ",  "start ", "build ",  "download", "mov",   "renam",   "set up",  "publish",
    "deploy", "stop ", "kill ",  "commit ", "push "};

// Returns whether the user wants something to be changed. True for "can you publish it?", false for
// "can you tell me how?".
bool clause_orders_work(std::string_view clause, bool is_question) {
    if (asks_for_instructions(clause) || asks_for_lesson(clause)) return false;
    if (take_request(clause)) return !take_beginning(clause, kTelling);
    return !is_question && take_beginning(clause, kChanging);
}

bool orders_work(std::string_view sentence) {
    const std::string clauses = core::replace_all(std::string(sentence), "，", "\n");
    const bool is_question = ends_like_question(sentence) || begins_like_question(sentence);
    return std::ranges::any_of(core::split(clauses, '\n'), [&](std::string_view clause) {
        return clause_orders_work(clause, is_question);
    });
}

bool wants_words(std::string_view sentence) {
    return core::contains_any(
        sentence, {"译",      "写信",     "一封",     "邮件",    "回复", "怎么说",  "句",
                   "诗",      "润色",     "改写",     "演讲",    "作文", "笑话",    "祝福",
                   "誓词",    "歌词",     "translat", "letter",  "mail", "message", "reply",
                   "respond", "sentence", "phrase",   "rewrite", "poem", "story",   "haiku",
                   "lyric",   "speech",   "essay",    "joke",    "vow",  "toast",   "tweet"});
}

// Returns whether `fits` is true for one of the user's own sentences. The message must be in lower
// case. Only the words before a colon count: "Translate this: The file has been saved" doesn't ask
// for a file.
bool any_own_sentence(std::string_view message, bool (*fits)(std::string_view)) {
    return std::ranges::any_of(own_sentences(message), [&](std::string_view sentence) {
        return fits(sentence.substr(0, find_first(sentence, {": ", ":\n", "："})));
    });
}

}  // namespace

bool only_asks(std::string_view message) {
    const std::string text = simplified(core::trim(message));
    // The question may follow a pasted text.
    const std::string_view last_line = std::string_view(text).substr(text.rfind('\n') + 1);
    return (any_own_sentence(text, asks_how_or_what) || asks_how_or_what(last_line)) &&
           !any_own_sentence(text, orders_work);
}

bool asks_for_file(std::string_view message) {
    return !only_asks(message) &&
           any_own_sentence(simplified(message), [](std::string_view sentence) {
               return core::contains_any(
                          sentence,
                          {"写",      "新建",    "创建",     "建个",   "建一",      "生成",
                           "保存",    "做个",    "做一",     "做成",   "我要",      "想要",
                           "来个",    "来一",    "create ",  "write ", "generate ", "save ",
                           "make ",   "build a", "build me", "put ",   "add ",      "set up ",
                           "i want ", "i need ", "i'd like "}) &&
                      (speaks_of_file(sentence) || !wants_words(sentence));
           });
}

bool asks_for_words(std::string_view message) {
    return any_own_sentence(simplified(message), wants_words);
}

}  // namespace ravo::assistant
