// Reads shell commands without running them.
//
// The result is used to judge a command, to find the files that it writes, and to find the end of a
// code block. Some texts are clear only to bash. Then the result says so, and doesn't guess.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

struct ShellWord {
    std::string text;     // without quotes; variables and substitutions are kept as written
    bool varies = false;  // bash replaces a part of the text, maybe by several words; also true
                          // when with_home() would take a quoted "~" or "$HOME" for the home folder
    bool pattern = false;  // bash may replace the text by names of files
    bool operator==(const ShellWord&) const = default;
};

struct Redirection {
    std::string sign;  // ">", ">>", "<", "<<<", ...
    ShellWord target;
};

// One program with its arguments. Shell words such as `do` and `then` stay among the words.
struct ShellCommand {
    std::vector<ShellWord> words;
    std::vector<Redirection> redirections;
};

struct ShellText {
    std::vector<ShellCommand> commands;  // also those in groups and substitutions
    std::vector<std::string> end_words;  // of the here-documents
    bool only_commands = true;           // no group, substitution or here-document
    bool understood = true;              // false when the text is incomplete, or clear only to bash
    bool here_document_open = false;
    // bash runs a part of the text of a here-document, which should only be written.
    bool runs_document = false;
    // Here-documents with text that bash would run, because the end word has no quotes: the place
    // and the length of the end word behind "<<".
    std::vector<std::pair<std::size_t, std::size_t>> live_documents;
};

ShellText read_shell(std::string_view text);

// Returns the command with quotes around the end words of its live documents. bash then writes
// their texts as they are.
std::string with_plain_documents(std::string command);

// Returns the word with `home` in place of "~" and "$HOME". Only for words that don't vary.
std::string with_home(std::string word, std::string_view home);

}  // namespace ravo::assistant
