#include "cli/command_line.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <ranges>

#include "cli/commands.hpp"
#include "core/text.hpp"
#include "core/version.hpp"

namespace ravo::cli {
namespace {

// Returns an argument as help texts and error messages show it: "<PROFILE>", "--lan" or
// "--webui-port <WEBUI_PORT>".
std::string shown(const Argument& argument) {
    if (argument.form == Form::Value) return fmt::format("<{}>", argument.name);
    if (argument.form == Form::Flag) return fmt::format("--{}", argument.name);
    std::string value(argument.name);
    for (char& c : value) c = c == '-' ? '_' : static_cast<char>(std::toupper(c));
    return fmt::format("--{} <{}>", argument.name, value);
}

std::string usage(const Command& command, std::string_view program_name) {
    std::string options, values;
    for (const auto& argument : command.arguments)
        if (argument.form == Form::Value)
            values += " " + shown(argument);
        else
            options = " [OPTIONS]";
    return fmt::format("Usage: {}{}{}{}{}{}\n", program_name, command.name.empty() ? "" : " ",
                       command.name, options, values, command.run ? "" : " <COMMAND>");
}

using Rows = std::vector<std::pair<std::string, std::string>>;

std::string section(std::string_view title, const Rows& rows) {
    if (rows.empty()) return {};
    std::size_t width = 0;
    for (const auto& [left, right] : rows) width = std::max(width, left.size());
    std::string text = fmt::format("\n{}:\n", title);
    for (const auto& [left, right] : rows)
        text += right.empty() ? fmt::format("  {}\n", left)
                              : fmt::format("  {:{}}  {}\n", left, width, right);
    return text;
}

// Splits "me send" into the group "me" and the name "send". The group of "me" is "".
std::pair<std::string_view, std::string_view> group_and_name(const Command& command) {
    const auto blank = command.name.rfind(' ');
    return {command.name.substr(0, blank == command.name.npos ? 0 : blank),
            command.name.substr(blank + 1)};
}

std::string help(const Command& command, std::string_view program_name) {
    Rows commands, values, options;
    for (const auto& other : all_commands() | std::views::drop(1))
        if (const auto [group, name] = group_and_name(other); group == command.name)
            commands.emplace_back(name, other.about);
    if (!command.run)
        commands.emplace_back("help", "Print this message or the help of the given command");
    for (const auto& argument : command.arguments) {
        std::string text(argument.help);
        if (!argument.when_absent.empty())
            text += fmt::format("{}[default: {}]", text.empty() ? "" : " ", argument.when_absent);
        if (argument.form == Form::Value)
            values.emplace_back(shown(argument), text);
        else
            options.emplace_back("    " + shown(argument), text);
    }
    options.emplace_back("-h, --help", "Print help");
    if (command.name.empty()) options.emplace_back("-V, --version", "Print version");
    return fmt::format("{}{}{}{}{}{}", command.about, command.about.empty() ? "" : "\n\n",
                       usage(command, program_name), section("Commands", commands),
                       section("Arguments", values), section("Options", options));
}

std::optional<std::uint16_t> as_port(std::string_view text) {
    std::uint16_t port = 0;
    const auto end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, port);
    return error == std::errc() && stop == end ? std::optional(port) : std::nullopt;
}

}  // namespace

Arguments::Arguments(const std::vector<Argument>& accepted) {
    for (const auto& argument : accepted) values_[argument.name];
}

std::optional<std::uint16_t> Arguments::port(std::string_view name) const {
    const auto& text = values_.at(name);
    return text ? as_port(*text) : std::nullopt;
}

std::variant<Call, Reply> read_command_line(std::string_view program_name,
                                            const std::vector<std::string_view>& words) {
    const Command* command = &all_commands().front();
    Arguments given;

    const auto explain = [&](bool asked_for) {
        return Reply{help(*command, program_name), asked_for};
    };
    const auto complain = [&](std::string_view what) {
        return Reply{fmt::format("error: {}\n\n{}\nFor more information, try '--help'.\n",
                                 core::to_utf8(what), usage(*command, program_name)),
                     false};
    };

    bool wants_help = false;   // true after the word "help"
    bool only_values = false;  // true after "--"
    for (auto word = words.begin(); word != words.end(); ++word) {
        const bool is_option = !only_values && word->size() > 1 && word->front() == '-';
        if (is_option && *word == "--") {
            only_values = true;
            continue;
        }
        if (is_option && (*word == "-h" || *word == "--help")) return explain(true);
        if (is_option && command->name.empty() && (*word == "-V" || *word == "--version"))
            return Reply{fmt::format("ravo-cli {}\n", core::version()), true};

        if (!is_option && !command->run) {
            if (*word == "help") {
                wants_help = true;
                continue;
            }
            const auto next =
                std::ranges::find(all_commands(), std::pair(command->name, *word), group_and_name);
            if (next == all_commands().end() || word->empty())
                return complain(fmt::format("unrecognized subcommand '{}'", *word));
            command = &*next;
            given = Arguments(command->arguments);
            continue;
        }

        const auto equals = is_option ? word->find('=') : word->npos;
        const auto argument = std::ranges::find_if(command->arguments, [&](const Argument& a) {
            if (a.form == Form::Value) return !is_option && !given.has(a.name);
            return is_option && word->substr(0, equals) == fmt::format("--{}", a.name);
        });
        if (argument == command->arguments.end())
            return complain(fmt::format("unexpected argument '{}'", *word));
        if (given.has(argument->name))
            return complain(fmt::format("'{}' is given twice", shown(*argument)));

        std::string_view text = *word;
        if (equals != word->npos) {
            text = word->substr(equals + 1);
            if (argument->form == Form::Flag)
                return complain(fmt::format("'{}' takes no value", shown(*argument)));
        } else if (argument->form == Form::Text || argument->form == Form::Port) {
            const auto next = std::next(word);
            if (next == words.end() || (next->size() > 1 && next->front() == '-'))
                return complain(fmt::format("'{}' needs a value", shown(*argument)));
            text = *(word = next);
        }
        const bool is_wrong_port = argument->form == Form::Port && !as_port(text);
        if (is_wrong_port || !core::is_utf8(text))
            return complain(
                fmt::format("invalid value '{}' for '{}': {}", text, shown(*argument),
                            is_wrong_port ? "not a number from 0 to 65535" : "not valid UTF-8"));
        given.set(argument->name, text);
    }

    if (wants_help || !command->run) return explain(wants_help);
    for (const auto& argument : command->arguments) {
        if (given.has(argument.name)) continue;
        if (argument.form == Form::Value)
            return complain(fmt::format("'{}' is missing", shown(argument)));
        if (!argument.when_absent.empty()) given.set(argument.name, argument.when_absent);
    }
    return Call{command, std::move(given)};
}

}  // namespace ravo::cli
