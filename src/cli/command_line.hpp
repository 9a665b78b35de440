// Describes the command line, reads it, and writes its help texts.
//
// The table in commands.cpp says which arguments each command accepts. All help texts and error
// messages come from it:
//
//     {"me send", "发一条消息", me_send, {{Value, "MESSAGE", "用户消息"}, {Text, "lang"}}}
//
// To add a command, write such an entry and the function that it names. The function finds the
// arguments by the same names: program.arguments.text("lang").
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/error.hpp"

namespace ravo::cli {

struct Program;  // what every command can use: program.hpp

enum class Form {
    Value,  // a value without a name, which the user must give: MESSAGE
    Text,   // a name and a value: --lang LANG
    Port,   // the same, for a number from 0 to 65535
    Flag    // only a name: --lan
};

struct Argument {
    Form form;
    std::string_view name;
    std::string_view help = {};
    std::string_view when_absent = {};  // the value without this argument; empty: none
};

struct Command {
    std::string_view name;  // such as "me send"
    std::string_view about;
    core::Result<void> (*run)(Program& program) = nullptr;  // null: the user must add a subcommand
    std::vector<Argument> arguments = {};
};

// The arguments that the user gave. Asking for a name that the command doesn't have is a mistake in
// the program, and throws.
class Arguments {
public:
    Arguments() = default;
    explicit Arguments(const std::vector<Argument>& accepted);

    bool has(std::string_view name) const { return values_.at(name).has_value(); }
    const std::optional<std::string>& text(std::string_view name) const { return values_.at(name); }
    std::optional<std::uint16_t> port(std::string_view name) const;

    void set(std::string_view name, std::string_view value) { values_.at(name) = value; }

private:
    std::map<std::string_view, std::optional<std::string>> values_;
};

// A command that was read without errors and can be run.
struct Call {
    const Command* command;
    Arguments arguments;
};
// A text to print instead of running a command: the help text or an error message.
struct Reply {
    std::string text;
    bool asked_for;
};

// `words` are the arguments behind the program's name. `program_name` is the name for the help
// texts.
std::variant<Call, Reply> read_command_line(std::string_view program_name,
                                            const std::vector<std::string_view>& words);

}  // namespace ravo::cli
