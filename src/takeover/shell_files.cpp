#include "takeover/shell_files.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/login_shell.hpp"
#include "platform/spawn.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;
using namespace std::chrono_literals;

enum class Syntax { Posix, Fish };

constexpr std::string_view kBlanks = " \t";

std::string_view without_leading_blanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text;
}

std::string quote(std::string value, Syntax syntax) {
    // Between single quotes fish, and only fish, reads a backslash as an escape.
    if (syntax == Syntax::Fish) value = core::replace_all(std::move(value), "\\", "\\\\");
    return platform::shell_quoted(value);
}

std::string unquote(std::string_view text, Syntax syntax) {
    text = core::trim(text);
    if (text.size() >= 2 && text.front() == '"' && text.back() == '"')
        return std::string(text.substr(1, text.size() - 2));
    if (!text.starts_with('\'')) return std::string(text);
    std::string value;
    for (std::size_t i = 1; i < text.size(); ++i) {
        const std::string_view rest = text.substr(i);
        if (syntax == Syntax::Fish && (rest.starts_with("\\\\") || rest.starts_with("\\'"))) {
            value += rest[1];
            i += 1;
        } else if (rest.starts_with("'\\''")) {
            value += '\'';
            i += 3;
        } else if (rest.front() == '\'') {
            break;
        } else {
            value += rest.front();
        }
    }
    return value;
}

struct Place {
    std::size_t line, column;
};

// A user's own value may go on behind its line: in a quoted text, in "$(...)" or after a backslash.
// Half of it would be an error that ends the whole file.
Place end_of_value(const Lines& lines, Place start, Syntax syntax) {
    constexpr char kQuoteWithEscapes = '$';  // $'...' and every '...' of fish
    const std::string_view ends = syntax == Syntax::Fish ? ";&|)" : " \t;&|)";
    std::string open;  // what closes the quotes and brackets around the present character
    for (std::size_t i = start.line; i < lines.size(); ++i) {
        const std::string& line = lines[i];
        bool continued = false;
        for (std::size_t j = i == start.line ? start.column : 0; j < line.size(); ++j) {
            const char c = line[j];
            const char before = j == 0 ? ' ' : line[j - 1];
            const char inner = open.empty() ? 0 : open.back();
            if (c == '\\' && inner != '\'') {
                continued = ++j == line.size();
            } else if (inner && c == (inner == kQuoteWithEscapes ? '\'' : inner)) {
                open.pop_back();
            } else if (inner == '\'' || inner == kQuoteWithEscapes) {
                continue;
            } else if (c == '"' || c == '`') {
                open += c;
            } else if (c == '(' && (inner != '"' || before == '$')) {
                open += ')';
            } else if (inner == '"') {
                continue;
            } else if (c == '{' && before == '$') {
                open += '}';
            } else if (c == '\'') {
                open += syntax == Syntax::Fish || before == '$' ? kQuoteWithEscapes : '\'';
            } else if (open.empty() && ends.find(c) != ends.npos) {
                return {i, j};
            } else if (c == '#' && kBlanks.find(before) != kBlanks.npos) {
                if (open.empty()) return {i, j};
                break;
            }
        }
        if (open.empty() && !continued) return {i, line.size()};
    }
    return {start.line, lines[start.line].size()};
}

struct Parts {
    std::string_view name;
    std::optional<std::string_view> rest;  // from the value on; unset: "export NAME" alone
};

std::optional<Parts> split_export(std::string_view line) {
    line = core::trim(line);
    if (!line.starts_with("export ")) return std::nullopt;
    line.remove_prefix(7);
    const auto equals = line.find('=');
    const std::string_view name = core::trim(line.substr(0, equals));
    if (equals == line.npos) return Parts{name, std::nullopt};
    line.remove_prefix(equals + 1);
    // "NAME = value" is an error to the shell, but it was meant as an assignment.
    const bool spaced = name.data() + name.size() != line.data() - 1;
    return Parts{name, spaced ? without_leading_blanks(line) : line};
}

std::optional<Parts> split_fish_assignment(std::string_view line) {
    line = core::trim(line);
    if (!line.starts_with("set ")) return std::nullopt;
    line = without_leading_blanks(line.substr(4));
    const auto flag = line.substr(0, line.find(' ') + 1);
    if (flag != "-gx " && flag != "-xg " && flag != "-x ") return std::nullopt;
    line = without_leading_blanks(line.substr(flag.size()));
    const auto end = line.find_first_of(kBlanks);
    if (end == line.npos) return std::nullopt;
    return Parts{line.substr(0, end), without_leading_blanks(line.substr(end))};
}

struct Assignment {
    std::string_view name;
    std::optional<std::string> value;
    Place end;
};

std::optional<Assignment> read_assignment(const Lines& lines, std::size_t place, Syntax syntax) {
    const std::string_view line = lines[place];
    const auto parts = syntax == Syntax::Fish ? split_fish_assignment(line) : split_export(line);
    if (!parts) return std::nullopt;
    if (!parts->rest) return Assignment{parts->name, std::nullopt, {place, line.size()}};
    const auto start = static_cast<std::size_t>(parts->rest->data() - line.data());
    const Place end = end_of_value(lines, {place, start}, syntax);
    const auto length = end.line == place ? end.column - start : line.npos;
    return Assignment{parts->name, unquote(line.substr(start, length), syntax), end};
}

// What else a line does whose assignment goes, from the end of the value on.
std::string remaining_command(std::string_view rest) {
    rest = core::trim(rest);
    const bool other_command = rest.starts_with(';') && !rest.starts_with(";;");
    if (other_command) rest = core::trim(rest.substr(1));
    if (rest.empty() || rest.starts_with('#')) return "";
    if (other_command) return std::string(rest);
    const bool is_operator = std::string_view(";&|)").find(rest.front()) != rest.npos;
    return (is_operator ? ": " : "export ") + std::string(rest);
}

// The nearest line that says something, from `place` on downwards or upwards.
std::string_view command_near(const Lines& lines, std::size_t place, int step) {
    for (; place < lines.size(); place += static_cast<std::size_t>(step)) {
        const std::string_view line = core::trim(lines[place]);
        if (!line.empty() && !line.starts_with('#')) return line;
    }
    return {};
}

// Whether there must be a command between a line and those before it, as in an "if" around nothing
// but our variable.
bool lacks_command(const Lines& lines, std::size_t place) {
    std::string_view before = command_near(lines, place - 1, -1);
    before = core::trim(before.substr(0, before.find(" #")));
    before.remove_prefix(before.find_last_of(" \t;") + 1);
    if (before.ends_with('\\') || before.ends_with("&&") || before.ends_with('|')) return true;
    const std::string_view after = command_near(lines, place, 1);
    const std::string_view word = after.substr(0, after.find_first_of(" \t;"));
    const bool opens = before == "then" || before == "else" || before == "do" ||
                       before.ends_with('{') || before.ends_with('(');
    const bool closes = word == "fi" || word == "else" || word == "elif" || word == "done" ||
                        word.starts_with('}') || word.starts_with(')');
    return opens && closes;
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

class StartUpFile {
public:
    // Of a command that assigns one of our variables and does more, the rest stays, unless whole
    // commands are to go.
    enum class Remove { Assignments, WholeCommands };

    StartUpFile(const User& user, Remove what, const PickLine& ours = {})
        : environment_(user.environment),
          path_(platform::shell_rc_path(user.environment, user.home)),
          syntax_(path_.filename() == "config.fish" ? Syntax::Fish : Syntax::Posix),
          what_(what),
          ours_(ours) {}

    core::Result<void> read() {
        auto text = core::read_file(path_);
        if (!text && text.error().is(std::errc::no_such_file_or_directory)) return {};
        if (!text) return core::wrap(fmt::format("无法读取 {}", path_.string()), text.error());
        text_ = std::move(*text);
        std::string_view rest = text_;
        while (!rest.empty()) {
            const auto end = std::min(rest.find('\n'), rest.size());
            std::string_view line = rest.substr(0, end);
            if (line.ends_with('\r')) line.remove_suffix(1);
            lines_.emplace_back(line);
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
        return {};
    }

    // Later lines of a shell file win.
    std::optional<std::string> value_of(std::string_view name) const {
        std::optional<std::string> value;
        for (std::size_t i = 0; i < lines_.size(); ++i)
            if (auto found = read_assignment(lines_, i, syntax_); found && found->name == name)
                if (found->value) value = std::move(found->value);
        return value;
    }

    // Answers the variables that were there to remove.
    std::vector<std::string> remove(const std::vector<std::string>& names,
                                    const PickLine& unwanted) {
        std::vector<std::string> removed;
        for (std::size_t i = 0; i < lines_.size();) {
            const auto found = read_assignment(lines_, i, syntax_);
            const auto name = found ? std::ranges::find(names, found->name) : names.end();
            if (name == names.end() || (unwanted && !unwanted(*name, found->value.value_or("")))) {
                ++i;
                continue;
            }
            removed.push_back(*name);
            const std::string indent = lines_[i].substr(0, lines_[i].find_first_not_of(kBlanks));
            const std::string rest =
                what_ == Remove::WholeCommands
                    ? ""
                    : remaining_command(lines_[found->end.line].substr(found->end.column));
            const auto line = lines_.begin() + static_cast<std::ptrdiff_t>(i);
            const auto end = lines_.begin() + static_cast<std::ptrdiff_t>(found->end.line + 1);
            removed_.insert(removed_.end(), line, end);
            const auto next = lines_.erase(line, end);
            if (!rest.empty()) lines_.insert(next, indent + rest);
            if (lacks_command(lines_, i))
                lines_.insert(lines_.begin() + static_cast<std::ptrdiff_t>(i), indent + ":");
        }
        return removed;
    }

    void add(const std::string& name, const std::string& value) {
        added_ = true;
        lines_.push_back(assignment(name, value));
    }

    // Whether the shell still understands the file, if it did before. What a line means can't be
    // told for certain without being that shell.
    bool is_sound() const {
        if (removed_.empty() || !can_be_read_by_shell(path_, environment_)) return true;
        const fs::path trial = path_.string() + ".ravo-trial";
        const bool sound =
            !core::replace_file(trial, new_text()) || can_be_read_by_shell(trial, environment_);
        std::error_code ignored;
        fs::remove(trial, ignored);
        return sound;
    }

    core::Result<void> save() {
        const std::string text = new_text();
        if (text == text_ || (removed_.empty() && !added_)) return {};
        if (auto made = core::make_directories(path_.parent_path()); !made) return made;
        if (auto kept = keep_copy(); !kept) return kept;
        return core::replace_file(path_, text, core::Access::AsBefore);
    }

private:
    std::string assignment(std::string_view name, const std::string& value) const {
        const std::string quoted = quote(value, syntax_);
        return syntax_ == Syntax::Fish ? fmt::format("set -gx {} {}", name, quoted)
                                       : fmt::format("export {}={}", name, quoted);
    }

    std::string new_text() const { return core::join(lines_, "\n") + (lines_.empty() ? "" : "\n"); }

    bool is_ours(const std::string& line) const {
        const Lines alone{line};
        const auto found = read_assignment(alone, 0, syntax_);
        return ours_ && found && found->value && line == assignment(found->name, *found->value) &&
               ours_(std::string(found->name), *found->value);
    }

    std::string text_without_ours() const {
        const auto read = core::split(text_, '\n');
        Lines lines(read.begin(), read.end());
        std::erase_if(lines, [&](const auto& line) { return is_ours(line); });
        return core::join(lines, "\n");
    }

    core::Result<void> keep_copy() {
        const fs::path path = path_.string() + ".ravo-backup";
        auto copy = core::read_file(path);
        if (!copy && !copy.error().is(std::errc::no_such_file_or_directory)) return {};
        if (!copy) {
            const std::string text = text_without_ours();
            return text.empty() ? core::Result<void>() : core::replace_file(path, text);
        }
        if (!copy->ends_with('\n')) *copy += '\n';
        const std::size_t size = copy->size();
        for (const auto& line : removed_)
            if (std::ranges::find(lines_, line) == lines_.end() &&
                !core::contains(*copy, line + "\n") && !is_ours(line))
                *copy += "# " + line + "\n";
        return copy->size() == size ? core::Result<void>() : core::replace_file(path, *copy);
    }

    const core::Environment& environment_;
    fs::path path_;
    Syntax syntax_;
    Remove what_;
    const PickLine ours_;
    std::string text_;
    Lines lines_;
    Lines removed_;
    bool added_ = false;
};

// Makes a change that leaves a file which the shell can read, or none.
core::Result<void> edit_start_up_file(const User& user, const PickLine& ours,
                                      const std::function<void(StartUpFile&)>& change) {
    for (const auto what : {StartUpFile::Remove::Assignments, StartUpFile::Remove::WholeCommands}) {
        StartUpFile file(user, what, ours);
        if (auto read = file.read(); !read) return read;
        change(file);
        if (file.is_sound()) return file.save();
    }
    return core::Error{fmt::format("{} 中的赋值无法安全改写，已中止写入",
                                   platform::shell_rc_path(user.environment, user.home).string())};
}

}  // namespace

core::Result<void> set_user_env(User& user, const std::map<std::string, std::string>& variables,
                                const std::vector<std::string>& cleared, const PickLine& ours) {
    for (const auto& [name, value] : variables) {
        if (auto checked = check_variable_name(name); !checked) return checked;
        if (value.find_first_of(std::string_view("\n\r\0", 3)) != value.npos)
            return core::Error{fmt::format("环境变量 {} 的值不能包含换行", name)};
    }
    std::vector<std::string> names, removed;
    for (const auto& [name, value] : variables) names.push_back(name);
    const auto saved = edit_start_up_file(user, ours, [&](StartUpFile& file) {
        removed = file.remove(cleared, {});
        file.remove(names, {});
        for (const auto& [name, value] : variables) file.add(name, value);
    });
    if (!saved) return saved;
    for (const auto& name : removed) user.environment.remove(name);
    for (const auto& [name, value] : variables) user.environment.set(name, value);
    return {};
}

core::Result<void> unset_user_env(User& user, const std::vector<std::string>& names,
                                  const PickLine& unwanted, const PickLine& ours) {
    std::vector<std::string> removed;
    const auto saved = edit_start_up_file(
        user, ours, [&](StartUpFile& file) { removed = file.remove(names, unwanted); });
    if (!saved) return saved;
    for (const auto& name : removed)
        if (const auto value = user.environment.get(name);
            value && (!unwanted || unwanted(name, *value)))
            user.environment.remove(name);
    return {};
}

std::optional<std::string> read_user_env(const User& user, const std::string& name) {
    StartUpFile file(user, StartUpFile::Remove::Assignments);
    return file.read() ? file.value_of(name) : std::nullopt;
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
