// How the command line is described, read and explained.
//
// A program is one tree of commands (commands.cpp holds ours). Everything follows from that tree:
// what is accepted, the record that a command receives, every help text and every complaint.
//
//     command("send", "发一条消息", me_send, {value("MESSAGE", &MeSend::message, "用户消息"),
//                                            option("lang", &MeSend::lang)})
//
// Adding a command takes such an entry and the function that it names.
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

struct Program;  // what a command can count on: program.hpp

struct Argument {
    enum class Form {
        Value,   // stands for itself: MESSAGE
        Option,  // takes a value: --lang LANG
        Flag     // is there or not: --lan
    };
    Form form;
    std::string_view name;
    std::string_view help;
    std::string when_absent;  // empty: nothing
    // Puts a text into the command's record. Answers what is wrong with it, or nothing.
    std::function<std::string_view(std::any& record, std::string_view text)> store;
};

struct Command {
    std::string_view name;
    std::string_view about;
    std::vector<Argument> arguments;
    std::vector<Command> subcommands;
    std::any record;  // as it is when no argument is given
    std::function<core::Result<void>(const std::any& record, Program& program)> run;
};

// ---- Describing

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

// A value without a name of its own; it must be given.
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

// A command that can be run.
struct Call {
    const Command* command;
    std::any record;
};
// An answer in its place: a help text that was asked for, or what is wrong with the words.
struct Reply {
    std::string text;
    bool asked_for;
};

// `words` are the arguments after the program's name; `program_name` is how usage lines call it.
std::variant<Call, Reply> read_command_line(const Command& root, std::string_view program_name,
                                            const std::vector<std::string_view>& words);

}  // namespace ravo::cli
