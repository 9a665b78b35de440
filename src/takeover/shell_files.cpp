#include "takeover/shell_files.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/login_shell.hpp"
#include "platform/spawn.hpp"
#include "takeover/shell_exports.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Names = std::vector<std::string>;

// Stands between what a line still does and the line as the user wrote it.
constexpr std::string_view kMark = " # ravo #";
// Stands behind the user's last line when no line break did.
constexpr std::string_view kNoLineBreak = "# ravo: the file ended here, without a line break\n";

// Behind the name of the file: a text that only the shell looks at.
constexpr char kTrial[] = ".ravo-trial";

bool is_among(const Names& names, const std::string& name) {
    return std::ranges::find(names, name) != names.end();
}

// By them shells, loaders and interpreters know what to run. "_" at the end: all that begin so.
bool decides_what_runs(std::string_view name) {
    static constexpr std::string_view kNames[] = {
        "PATH",        "HOME",         "SHELL",         "ENV",
        "IFS",         "PROMPT",       "PS0",           "PS1",
        "PS2",         "PS4",          "ZDOTDIR",       "FPATH",
        "EDITOR",      "VISUAL",       "PAGER",         "MANPAGER",
        "BROWSER",     "LESS",         "LESSOPEN",      "LESSCLOSE",
        "SSH_ASKPASS", "SUDO_ASKPASS", "_JAVA_OPTIONS", "JAVA_TOOL_OPTIONS",
        "PERL5OPT",    "PERL5LIB",     "PERL5DB",       "JDK_JAVA_OPTIONS",
        "RUBYOPT",     "RUBYLIB",      "PYTHONPATH",    "PYTHONSTARTUP",
        "PYTHONHOME",  "LD_",          "DYLD_",         "BASH_",
        "GIT_",        "NODE_",        "NPM_CONFIG_",   "PROMPT_COMMAND",
    };
    return std::ranges::any_of(kNames, [&](std::string_view known) {
        const auto begin = known.ends_with('_') ? name.substr(0, known.size()) : name;
        return core::equal_ignoring_case(begin, known);
    });
}

// False only when the user's shell says so.
bool can_be_read_by_shell(const fs::path& path, const core::Environment& environment) {
    const auto shell = environment.get("SHELL");
    if (!shell || shell->empty()) return true;
    const auto finished = platform::run_hidden({*shell, {"-n", path.string()}, environment}, 10s);
    return !finished || finished->timed_out || finished->succeeded();
}

// A command of the file, which may take several lines.
struct Command {
    std::string_view lines;           // as they stand there, with their line breaks
    std::string text;                 // as the user wrote it
    std::optional<std::string> left;  // out of force: what it still does
};

// What gives way so that the shell still understands the file.
enum class GivesWay {
    Assignments,    // and what else the user's commands do goes on
    WholeCommands,  // of the user's
    NoLine          // a ":" stands in place of each of ours that goes: it may be all of a block
};

class StartUpFile {
public:
    explicit StartUpFile(const User& user)
        : environment_(user.environment),
          path_(platform::shell_rc_path(user.environment, user.home)),
          syntax_(path_.filename() == "config.fish" ? ShellSyntax::Fish : ShellSyntax::Posix) {}

    core::Result<void> read() {
        auto text = core::read_file(path_);
        exists_ = text || !text.error().is(std::errc::no_such_file_or_directory);
        if (text) text_ = std::move(*text);
        if (!text && exists_)
            return core::wrap(fmt::format("无法读取 {}", path_.string()), text.error());
        return {};
    }

    // Later lines of a shell file win.
    std::optional<std::string> value_of(std::string_view name) const {
        std::optional<std::string> value;
        for_each_command([&](const Command& command) {
            for (auto& found : read_exports(command.left.value_or(command.text), syntax_))
                if (found.name == name && found.value) value = std::move(found.value);
        });
        return value;
    }

    std::vector<fs::path> programs_on_path() const {
        std::vector<fs::path> folders;
        for_each_command([&](const Command& command) {
            if (auto folder = read_path_line(command.text, syntax_))
                folders.push_back(std::move(*folder));
        });
        return folders;
    }

    std::string changed(const Names& names, const TerminalNeeds& needs, const PickLine& ours,
                        LineForm form, GivesWay gives_way) const {
        Names not_the_users = needs.cleared;
        for (const auto& [name, value] : needs.variables) not_the_users.push_back(name);
        std::string text, added;
        for_each_command([&](const Command& command) {
            if (!needs.programs.empty() && command.text == path_line(needs)) return;
            if (std::ranges::none_of(
                    read_exports(command.text, syntax_),
                    [&](const auto& variable) { return is_among(names, variable.name); }))
                text += command.lines;
            else if (!goes(command.text, ours, form))
                text += users_command(command, not_the_users, gives_way);
            else if (gives_way == GivesWay::NoLine)
                text += ":\n";
        });
        for (const auto& [name, value] : needs.variables)
            if (is_among(names, name)) added += export_line(name, value, syntax_) + "\n";
        if (needs.programs_on_path) added += path_line(needs) + "\n";
        if (added.empty()) return with_its_last_line(std::move(text));
        if (!text.empty() && !text.ends_with('\n'))
            text.append("\n").append(kNoLineBreak);
        else if (exists_ && text_.empty())
            text = kNoLineBreak;
        return text + added;
    }

    // Whether the shell understands a new text, if it did the old one. What a line means can't be
    // told for certain without being that shell.
    bool is_sound(const std::string& text) const {
        const fs::path trial = path_.string() + kTrial;
        const bool sound = text.starts_with(text_) || !can_be_read_by_shell(path_, environment_) ||
                           !core::replace_file(trial, text) ||
                           can_be_read_by_shell(trial, environment_);
        std::error_code ignored;
        fs::remove(trial, ignored);
        return sound;
    }

    core::Result<void> save(const std::string& text) const {
        for (const std::string end : {"", kTrial})
            core::remove_leftovers(path_.parent_path(), path_.filename().string() + end);
        if (text == text_) return {};
        std::error_code error;
        const bool made_by_us = text.empty() && !core::contains(text_, kNoLineBreak);
        if (made_by_us && !fs::is_symlink(path_, error)) {
            fs::remove(path_, error);
            return error ? core::system_error(error.value()) : core::Result<void>();
        }
        if (auto made = core::make_directories(path_.parent_path()); !made) return made;
        return core::replace_file(path_, text, core::Access::AsBefore);
    }

private:
    template <class Use>
    void for_each_command(Use use) const {
        for (std::string_view rest = text_; !rest.empty();) {
            const Command command = first_command(rest);
            use(command);
            rest.remove_prefix(command.lines.size());
        }
    }

    Command first_command(std::string_view rest) const {
        std::string original;                // of all the lines with a mark
        std::vector<std::string_view> left;  // what each of them still does
        std::vector<std::size_t> ends;
        for (std::size_t at = 0; at < rest.size();) {
            const std::size_t end = std::min(rest.find('\n', at), rest.size());
            const std::string_view line = rest.substr(at, end - at);
            const std::size_t mark = line.find(kMark);
            if (mark == line.npos) break;
            const std::string_view behind = line.substr(mark + kMark.size());
            original.append(behind.substr(behind.starts_with(' '))).append("\n");
            left.push_back(line.substr(0, mark));
            ends.push_back(at = std::min(end + 1, rest.size()));
        }
        if (!original.empty()) original.pop_back();
        const std::string_view text = left.empty() ? rest : original;
        const std::size_t length = read_exports(text, syntax_).empty()
                                       ? std::min(text.find('\n'), text.size())
                                       : command_length(text, syntax_);
        Command command{{}, std::string(text.substr(0, length)), {}};
        if (left.empty()) {
            command.lines = rest.substr(0, length + 1);
        } else {
            const auto last = static_cast<std::size_t>(std::ranges::count(command.text, '\n'));
            command.lines = rest.substr(0, ends[last]);
            command.left = left[last];
        }
        return command;
    }

    std::string path_line(const TerminalNeeds& needs) const {
        return export_path_line(needs.programs, syntax_);
    }

    bool goes(std::string_view command, const PickLine& ours, LineForm form) const {
        const auto sets = read_exports(command, syntax_);
        const bool written_here =
            sets.size() == 1 && sets[0].value &&
            core::trim(command) == export_line(sets[0].name, *sets[0].value, syntax_);
        return (written_here || form == LineForm::Any) &&
               std::ranges::all_of(sets, [&](const auto& variable) {
                   return variable.value && ours(variable.name, *variable.value);
               });
    }

    // With these variables out of force, and only these.
    std::string users_command(const Command& command, const Names& unwanted,
                              GivesWay gives_way) const {
        Names out, out_before;
        for (const auto& variable : read_exports(command.text, syntax_)) {
            if (is_among(unwanted, variable.name)) out.push_back(variable.name);
            if (command.left && !sets(*command.left, variable.name))
                out_before.push_back(variable.name);
        }
        std::string text;
        if (out.empty()) {
            text = command.text + "\n";
        } else {
            auto lines = core::split(command.text, '\n');
            const std::string left = gives_way == GivesWay::Assignments
                                         ? without_exports(command.text, out, syntax_)
                                         : ":";
            for (const auto& line : lines)
                text.append(&line == &lines.back() ? left : ":")
                    .append(kMark)
                    .append(" ")
                    .append(line)
                    .append("\n");
        }
        // What the user has made of it since then.
        if (command.left && *command.left != ":" &&
            *command.left != without_exports(command.text, out_before, syntax_))
            text += *command.left + "\n";
        if (!command.lines.ends_with('\n')) text.pop_back();
        return text;
    }

    bool sets(std::string_view command, std::string_view name) const {
        return std::ranges::any_of(read_exports(command, syntax_),
                                   [&](const auto& variable) { return variable.name == name; });
    }

    static std::string with_its_last_line(std::string text) {
        const auto place = text.find(kNoLineBreak);
        if (place == text.npos) return text;
        text.erase(place, kNoLineBreak.size());
        if (place == text.size() && place > 0) text.pop_back();
        return text;
    }

    const core::Environment& environment_;
    fs::path path_;
    ShellSyntax syntax_;
    bool exists_ = false;
    std::string text_;
};

}  // namespace

core::Result<void> write_user_env(User& user, const Names& names, const TerminalNeeds& needs,
                                  const PickLine& ours, LineForm form) {
    for (const auto& [name, value] : needs.variables) {
        if (!is_among(names, name)) continue;
        if (auto checked = check_variable_name(name); !checked) return checked;
        if (value.find_first_of(std::string_view("\n\r\0", 3)) != value.npos)
            return core::Error{fmt::format("环境变量 {} 的值不能包含换行", name)};
    }
    StartUpFile file(user);
    if (auto read = file.read(); !read) return read;
    std::optional<std::string> text;
    for (const auto what : {GivesWay::Assignments, GivesWay::WholeCommands, GivesWay::NoLine})
        if (!text)
            if (auto next = file.changed(names, needs, ours, form, what); file.is_sound(next))
                text = std::move(next);
    if (!text)
        return core::Error{
            fmt::format("{} 中的赋值无法安全改写，已中止写入",
                        platform::shell_rc_path(user.environment, user.home).string())};
    if (auto saved = file.save(*text); !saved) return saved;

    for (const auto& name : names) {
        const auto needed = needs.variables.find(name);
        const auto now = user.environment.get(name);
        if (needed != needs.variables.end())
            user.environment.set(name, needed->second);
        else if (now && (is_among(needs.cleared, name) ? file.value_of(name).has_value()
                                                       : ours(name, *now)))
            user.environment.remove(name);
    }
    return {};
}

std::optional<std::string> read_user_env(const User& user, const std::string& name) {
    StartUpFile file(user);
    return file.read() ? file.value_of(name) : std::nullopt;
}

std::vector<fs::path> programs_on_path(const User& user) {
    StartUpFile file(user);
    return file.read() ? file.programs_on_path() : std::vector<fs::path>();
}

core::Result<void> check_variable_name(std::string_view name) {
    const auto is_letter = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    };
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (name.empty() || !is_letter(name.front()) ||
        !std::ranges::all_of(name, [&](char c) { return is_letter(c) || is_digit(c); }))
        return core::Error{fmt::format("环境变量名不合法：{}", name)};
    if (decides_what_runs(name))
        return core::Error{fmt::format("环境变量 {} 决定终端运行什么，接管不能改写它", name)};
    return {};
}

}  // namespace ravo::takeover
