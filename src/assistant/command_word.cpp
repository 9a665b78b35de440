#include "assistant/command_word.hpp"

#include <algorithm>
#include <cctype>

#include "core/text.hpp"

namespace ravo::assistant {
namespace {

constexpr std::string_view kWrappers[] = {"env",    "time",    "nice",   "nohup",
                                          "stdbuf", "command", "timeout"};

}  // namespace

std::string_view command_base(std::string_view word) {
    return word.substr(word.find_last_of("/\\") + 1);
}

bool is_wrapper(std::string_view name) {
    return core::is_one_of(name, kWrappers);
}

bool is_option(const ShellWord& word) {
    return word.text.starts_with('-') && word.text != "-";
}

bool is_assignment(const ShellWord& word) {
    const auto end = std::find_if_not(word.text.begin(), word.text.end(), [](char c) {
        return c == '_' || std::isalnum(static_cast<unsigned char>(c));
    });
    const auto behind_name = std::string_view(word.text).substr(end - word.text.begin());
    return end != word.text.begin() && !std::isdigit(static_cast<unsigned char>(word.text[0])) &&
           (behind_name.starts_with("=") || behind_name.starts_with("+="));
}

std::size_t effective_command_word(const ShellCommand& command) {
    const auto& words = command.words;
    std::size_t place = 0;
    const auto skip_assignments = [&] {
        while (place < words.size() && is_assignment(words[place])) ++place;
    };
    skip_assignments();
    for (int wrappers = 0; wrappers < 4 && place < words.size(); ++wrappers) {
        const std::string_view wrapper = command_base(words[place].text);
        if (!is_wrapper(wrapper)) break;
        for (++place; place < words.size(); ++place) {
            const std::string& word = words[place].text;
            if (wrapper == "env" && (word == "-u" || word == "-C"))
                ++place;
            else if (!word.starts_with('-') && !is_assignment(words[place]))
                break;
        }
    }
    return std::min(place, words.size());
}

}  // namespace ravo::assistant
