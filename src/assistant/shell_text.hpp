// What bash makes of a text, as far as that can be told without running it.
//
// Used to judge a command, to find the files that it writes, and to find the end of a code block.
// Where only bash could tell, the result says so instead of guessing.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

struct ShellWord {
    std::string text;      // without quotes; variables and substitutions stay as they are written
    bool varies = false;   // bash puts something else in its place, possibly several words
    bool pattern = false;  // file names may take its place
    bool operator==(const ShellWord&) const = default;
};

struct Redirection {
    std::string sign;  // ">", ">>", "<", "<<<", ...
    ShellWord target;
};

// One program with its arguments. Words such as `do` and `then` stand where they are written.
struct ShellCommand {
    std::vector<ShellWord> words;
    std::vector<Redirection> redirections;
};

struct ShellText {
    std::vector<ShellCommand> commands;       // with those in groups and substitutions
    std::vector<std::string> here_documents;  // what stands in them
    bool only_commands = true;                // no group, substitution or here-document
    bool understood = true;  // false: something is left open or is bash's to work out
    bool here_document_open = false;
};

ShellText read_shell(std::string_view text);

// A word with the user's own folder in place of its names.
std::string with_home(std::string word, std::string_view home);

}  // namespace ravo::assistant
