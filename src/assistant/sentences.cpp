#include "assistant/sentences.hpp"

#include <algorithm>
#include <cctype>

#include "core/text.hpp"

namespace ravo::assistant {
namespace {

// Returns the length of the mark that ends a sentence at `at`, or 0 when no sentence ends there.
std::size_t end_mark(std::string_view text, std::size_t at) {
    for (const std::string_view mark : {"。", "！", "？", "!", "?", "…"})
        if (text.substr(at).starts_with(mark)) return mark.size();
    // The dots in "a.txt" and "1. First" end no sentence.
    const auto is = [&](int (*kind)(int), std::size_t place) {
        return kind(static_cast<unsigned char>(text[place])) != 0;
    };
    const bool ends = text[at] == '.' && (at + 1 == text.size() || is(std::isspace, at + 1)) &&
                      at > 0 && !is(std::isdigit, at - 1);
    return ends ? 1 : 0;
}

bool leaves_quotation_open(std::string_view text) {
    const auto count = [&](std::string_view mark) {
        std::size_t found = 0;
        for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += mark.size())
            ++found;
        return found;
    };
    return count("\"") % 2 != 0 || count("“") > count("”") || count("「") > count("」");
}

}  // namespace

std::vector<std::string_view> sentences(std::string_view text) {
    std::vector<std::string_view> found;
    std::size_t begin = 0;
    const auto end_at = [&](std::size_t end) {
        const auto sentence = core::trim(text.substr(begin, end - begin));
        if (!sentence.empty()) found.push_back(sentence);
        begin = end;
    };
    for (std::size_t at = 0; at < text.size();) {
        std::size_t mark = end_mark(text, at);
        if (text[at] == '\n') {
            const auto line = core::trim(text.substr(begin, at - begin));
            if (line.ends_with(":") || line.ends_with("：")) {
                const std::size_t list = std::min(text.find_first_not_of(" \r\n", at), text.size());
                at = std::min(text.find("\n\n", list), text.size());
            }
            mark = 1;
        }
        at += std::max<std::size_t>(mark, 1);
        if (mark > 0) end_at(std::min(at, text.size()));
    }
    end_at(text.size());
    return found;
}

std::vector<std::string_view> own_sentences(std::string_view message) {
    std::vector<std::string_view> own;
    const std::string_view text = core::trim(message);
    const std::string_view first_line = text.substr(0, text.find('\n'));
    for (const std::string_view sentence : sentences(text)) {
        if (sentence.data() >= first_line.data() + first_line.size()) break;
        own.push_back(sentence);
        if (core::contains_any(sentence, {": ", ":\n", "："}) || leaves_quotation_open(sentence))
            break;
    }
    return own;
}

std::string simplified(std::string_view text) {
    return core::ascii_lower(core::replace_all(std::string(text), "’", "'"));
}

bool take_beginning(std::string_view& text, Words words) {
    const auto found =
        std::ranges::find_if(words, [&](std::string_view word) { return text.starts_with(word); });
    if (found == words.end()) return false;
    text.remove_prefix(found->size());
    return true;
}

std::size_t find_first(std::string_view text, Words words) {
    std::size_t first = text.npos;
    for (const std::string_view word : words) first = std::min(first, text.find(word));
    return first;
}

}  // namespace ravo::assistant
