// Describes the command line, reads it, and writes its help texts.
//
// A program is a tree of commands; ours is in commands.cpp. The tree says which arguments are
// accepted. Each command's record, all help texts and all error messages come from it.
//
//     command("send", "发一条消息", me_send, {value("MESSAGE", &MeSend::message, "用户消息"),
//                                            option("lang", &MeSend::lang)})
//
// To add a command, write such an entry and the function that it names.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "core/error.hpp"

namespace ravo::cli {

struct Program;  // what every command can use: program.hpp

struct Argument {
    enum class Form {
        Value,   // a value without a name: MESSAGE
        Option,  // a name and a value: --lang LANG
        Flag     // only a name: --lan
    };
    Form form;
    std::string_view name;
    std::string_view help;
    std::string when_absent;  // the value without this argument; empty: none
    // Stores a text in the command's record. Returns an error message, or an empty text when the
    // text is valid.
    std::function<std::string_view(std::any& record, std::string_view text)> store;
};

struct Command {
    std::string_view name;
    std::string_view about;
    std::vector<Argument> arguments;
    std::vector<Command> subcommands;
    std::any record;  // the values when no argument is given
    std::function<core::Result<void>(const std::any& record, Program& program)> run;
};

// ---- Descriptions

std::string_view read_value(std::string_view text, std::string& value);
std::string_view read_value(std::string_view text, std::uint16_t& port);
template <class T>
std::string_view read_value(std::string_view text, std::optional<T>& value) {
    return read_value(text, value.emplace());
}

template <class Record, class Member>
Argument argument(Argument::Form form, std::string_view name, Member Record::*member,
                  std::string_view help) {
    Argument argument{form, name, help, {}, {}};
    if constexpr (std::is_same_v<Member, std::string>) argument.when_absent = Record{}.*member;
    argument.store = [member](std::any& record, std::string_view text) -> std::string_view {
        Member& value = std::any_cast<Record&>(record).*member;
        if constexpr (std::is_same_v<Member, bool>) {
            value = true;
            return {};
        } else {
            return read_value(text, value);
        }
    };
    return argument;
}

// An argument without a name. The user must give it.
template <class Record>
Argument value(std::string_view name, std::string Record::*member, std::string_view help = {}) {
    return argument(Argument::Form::Value, name, member, help);
}
template <class Record, class Member>
Argument option(std::string_view name, Member Record::*member, std::string_view help = {}) {
    constexpr bool is_flag = std::is_same_v<Member, bool>;
    return argument(is_flag ? Argument::Form::Flag : Argument::Form::Option, name, member, help);
}

template <class Record>
Command command(std::string_view name, std::string_view about,
                core::Result<void> (*run)(const Record&, Program&),
                std::vector<Argument> arguments = {}) {
    return {name,
            about,
            std::move(arguments),
            {},
            Record{},
            [run](const std::any& record, Program& program) {
                return run(std::any_cast<const Record&>(record), program);
            }};
}
Command command(std::string_view name, std::string_view about, core::Result<void> (*run)(Program&));
Command group(std::string_view name, std::string_view about, std::vector<Command> subcommands);

// ---- Reading

// A command that was read without errors and can be run.
struct Call {
    const Command* command;
    std::any record;
};
// A text to print instead of running a command: the help text or an error message.
struct Reply {
    std::string text;
    bool asked_for;
};

// `words` are the arguments behind the program's name. `program_name` is the name for the help
// texts.
std::variant<Call, Reply> read_command_line(const Command& root, std::string_view program_name,
                                            const std::vector<std::string_view>& words);

}  // namespace ravo::cli
