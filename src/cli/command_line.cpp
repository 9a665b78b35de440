#include "cli/command_line.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "core/text.hpp"
#include "core/version.hpp"

namespace ravo::cli {
namespace {

using Form = Argument::Form;

// Returns an argument as help texts and error messages show it: "<PROFILE>", "--lan" or
// "--webui-port <WEBUI_PORT>".
std::string shown(const Argument& argument) {
    if (argument.form == Form::Value) return fmt::format("<{}>", argument.name);
    if (argument.form == Form::Flag) return fmt::format("--{}", argument.name);
    std::string value(argument.name);
    for (char& c : value) c = c == '-' ? '_' : static_cast<char>(std::toupper(c));
    return fmt::format("--{} <{}>", argument.name, value);
}

std::string usage(const Command& command, std::string_view path) {
    std::string line = fmt::format("Usage: {}", path);
    const auto is_value = [](const Argument& argument) { return argument.form == Form::Value; };
    if (!std::ranges::all_of(command.arguments, is_value)) line += " [OPTIONS]";
    for (const auto& argument : command.arguments)
        if (is_value(argument)) line += " " + shown(argument);
    if (!command.subcommands.empty()) line += " <COMMAND>";
    return line + "\n";
}

struct Row {
    std::string left;
    std::string right;
};

std::string section(std::string_view title, const std::vector<Row>& rows) {
    if (rows.empty()) return {};
    std::size_t width = 0;
    for (const auto& row : rows) width = std::max(width, row.left.size());
    std::string text = fmt::format("\n{}:\n", title);
    for (const auto& row : rows) {
        const std::string line = fmt::format("  {:{}}  {}", row.left, width, row.right);
        text += std::string(core::trim_end(line, ' ')) + "\n";
    }
    return text;
}

std::string help(const Command& command, std::string_view path, bool is_root) {
    std::vector<Row> commands, values, options;
    for (const auto& sub : command.subcommands)
        commands.push_back({std::string(sub.name), std::string(sub.about)});
    if (!commands.empty())
        commands.push_back({"help", "Print this message or the help of the given command"});
    for (const auto& argument : command.arguments) {
        std::string text(argument.help);
        if (!argument.when_absent.empty())
            text += fmt::format("{}[default: {}]", text.empty() ? "" : " ", argument.when_absent);
        if (argument.form == Form::Value)
            values.push_back({shown(argument), text});
        else
            options.push_back({"    " + shown(argument), text});
    }
    options.push_back({"-h, --help", "Print help"});
    if (is_root) options.push_back({"-V, --version", "Print version"});

    std::string text;
    if (!command.about.empty()) text = fmt::format("{}\n\n", command.about);
    return text + usage(command, path) + section("Commands", commands) +
           section("Arguments", values) + section("Options", options);
}

bool contains(const std::vector<const Argument*>& given, const Argument* argument) {
    return std::ranges::find(given, argument) != given.end();
}

}  // namespace

std::string_view read_value(std::string_view text, std::string& value) {
    value = text;
    return core::is_utf8(text) ? "" : "not valid UTF-8";
}

std::string_view read_value(std::string_view text, std::uint16_t& port) {
    const auto end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, port);
    return error == std::errc() && stop == end ? "" : "not a number from 0 to 65535";
}

Command command(std::string_view name, std::string_view about,
                core::Result<void> (*run)(Program&)) {
    const auto without_record = [run](const std::any&, Program& program) { return run(program); };
    return {name, about, {}, {}, {}, without_record};
}

Command group(std::string_view name, std::string_view about, std::vector<Command> subcommands) {
    return {name, about, {}, std::move(subcommands), {}, {}};
}

std::variant<Call, Reply> read_command_line(const Command& root, std::string_view program_name,
                                            const std::vector<std::string_view>& words) {
    const Command* command = &root;
    std::string path(program_name);  // the program and the commands up to here
    std::any record = root.record;
    std::vector<const Argument*> given;

    const auto enter = [&](std::string_view name) {
        const auto next = std::ranges::find(command->subcommands, name, &Command::name);
        if (next == command->subcommands.end()) return false;
        command = &*next;
        path += fmt::format(" {}", name);
        record = command->record;
        return true;
    };
    const auto explain = [&](bool asked_for) {
        return Reply{help(*command, path, command == &root), asked_for};
    };
    const auto complain = [&](std::string_view what) {
        return Reply{fmt::format("error: {}\n\n{}\nFor more information, try '--help'.\n",
                                 core::to_utf8(what), usage(*command, path)),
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
        if (is_option && command == &root && (*word == "-V" || *word == "--version"))
            return Reply{fmt::format("{} {}\n", root.name, core::version()), true};

        if (!is_option && !command->subcommands.empty()) {
            if (*word == "help")
                wants_help = true;
            else if (!enter(*word))
                return complain(fmt::format("unrecognized subcommand '{}'", *word));
            continue;
        }

        const auto equals = is_option ? word->find('=') : std::string_view::npos;
        const auto name = word->substr(0, equals);
        const auto argument = std::ranges::find_if(command->arguments, [&](const Argument& a) {
            if (a.form == Form::Value) return !is_option && !contains(given, &a);
            return is_option && name.starts_with("--") && name.substr(2) == a.name;
        });
        if (argument == command->arguments.end())
            return complain(fmt::format("unexpected argument '{}'", *word));
        if (contains(given, &*argument))
            return complain(fmt::format("'{}' is given twice", shown(*argument)));
        given.push_back(&*argument);

        std::string_view text = *word;
        if (equals != std::string_view::npos) {
            text = word->substr(equals + 1);
            if (argument->form == Form::Flag)
                return complain(fmt::format("'{}' takes no value", shown(*argument)));
        } else if (argument->form == Form::Option) {
            const auto next = std::next(word);
            if (next == words.end() || (next->size() > 1 && next->front() == '-'))
                return complain(fmt::format("'{}' needs a value", shown(*argument)));
            word = next;
            text = *word;
        }
        if (const auto wrong = argument->store(record, text); !wrong.empty())
            return complain(
                fmt::format("invalid value '{}' for '{}': {}", text, shown(*argument), wrong));
    }

    if (wants_help || !command->subcommands.empty()) return explain(wants_help);
    for (const auto& argument : command->arguments)
        if (argument.form == Form::Value && !contains(given, &argument))
            return complain(fmt::format("'{}' is missing", shown(argument)));
    return Call{command, std::move(record)};
}

}  // namespace ravo::cli
