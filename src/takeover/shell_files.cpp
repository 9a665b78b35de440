#include "takeover/shell_files.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/login_shell.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;

enum class Syntax { Posix, Fish };

constexpr std::string_view kBlanks = " \t";

std::string_view without_leading_blanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text;
}

std::string quote(std::string value, Syntax syntax) {
    // Between single quotes fish, and only fish, reads a backslash as an escape.
    if (syntax == Syntax::Fish) value = core::replace_all(std::move(value), "\\", "\\\\");
    return "'" + core::replace_all(std::move(value), "'", "'\\''") + "'";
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

struct Assignment {
    std::string_view name;
    std::optional<std::string> value;  // unset: "export NAME" alone
};

std::optional<Assignment> read_export(std::string_view line) {
    line = core::trim(line);
    if (!line.starts_with("export ")) return std::nullopt;
    line.remove_prefix(7);
    const auto equals = line.find('=');
    if (equals == line.npos) return Assignment{core::trim(line), std::nullopt};
    return Assignment{core::trim(line.substr(0, equals)),
                      unquote(line.substr(equals + 1), Syntax::Posix)};
}

std::optional<Assignment> read_fish_assignment(std::string_view line) {
    line = core::trim(line);
    if (!line.starts_with("set ")) return std::nullopt;
    line = without_leading_blanks(line.substr(4));
    const auto flag = line.substr(0, line.find(' ') + 1);
    if (flag != "-gx " && flag != "-xg " && flag != "-x ") return std::nullopt;
    line = without_leading_blanks(line.substr(flag.size()));
    const auto end = line.find_first_of(kBlanks);
    if (end == line.npos) return std::nullopt;
    return Assignment{line.substr(0, end), unquote(line.substr(end), Syntax::Fish)};
}

std::optional<Assignment> read_assignment(std::string_view line, Syntax syntax) {
    return syntax == Syntax::Fish ? read_fish_assignment(line) : read_export(line);
}

// A user's own assignment may go on behind its line: in a quoted text, in "$(...)" or after a
// backslash. Half of it would be an error that ends the whole file.
std::size_t lines_of_command(const Lines& lines, std::size_t first, Syntax syntax) {
    constexpr char kQuoteWithEscapes = '$';  // $'...' and every '...' of fish
    char quote = 0;
    int parentheses = 0;
    for (std::size_t i = first; i < lines.size(); ++i) {
        const std::string& line = lines[i];
        bool continued = false;
        for (std::size_t j = 0; j < line.size(); ++j) {
            const char c = line[j];
            const char before = j == 0 ? ' ' : line[j - 1];
            if (c == '\\' && quote != '\'')
                continued = ++j == line.size();
            else if (quote)
                quote = c == (quote == kQuoteWithEscapes ? '\'' : quote) ? 0 : quote;
            else if (c == '\'')
                quote = syntax == Syntax::Fish || before == '$' ? kQuoteWithEscapes : '\'';
            else if (c == '"' || c == '`')
                quote = c;
            else if (c == '(' || c == ')')
                parentheses += c == '(' ? 1 : -1;
            else if (c == '#' && kBlanks.find(before) != kBlanks.npos)
                break;
        }
        if (!quote && parentheses <= 0 && !continued) return i - first + 1;
    }
    return 1;
}

// The nearest line that says something, from `place` on downwards or upwards.
std::string_view command_near(const Lines& lines, std::size_t place, int step) {
    for (; place < lines.size(); place += static_cast<std::size_t>(step)) {
        const std::string_view line = core::trim(lines[place]);
        if (!line.empty() && !line.starts_with('#')) return line;
    }
    return {};
}

// Whether the lines around a command are no valid text without it, as in an "if" around nothing
// but our variable.
bool is_needed(const Lines& lines, std::size_t first, std::size_t end) {
    std::string_view before = command_near(lines, first - 1, -1);
    before = core::trim(before.substr(0, before.find(" #")));
    before.remove_prefix(before.find_last_of(" \t;") + 1);
    if (before.ends_with('\\') || before.ends_with("&&") || before.ends_with('|')) return true;
    const std::string_view after = command_near(lines, end, 1);
    const std::string_view word = after.substr(0, after.find_first_of(" \t;"));
    const bool opens = before == "then" || before == "else" || before == "do" ||
                       before.ends_with('{') || before.ends_with('(');
    const bool closes = word == "fi" || word == "else" || word == "elif" || word == "done" ||
                        word.starts_with('}') || word.starts_with(')');
    return opens && closes;
}

class StartUpFile {
public:
    explicit StartUpFile(const User& user)
        : path_(platform::shell_rc_path(user.environment, user.home)),
          syntax_(path_.filename() == "config.fish" ? Syntax::Fish : Syntax::Posix) {}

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
        for (const auto& line : lines_)
            if (auto found = read_assignment(line, syntax_); found && found->name == name)
                if (found->value) value = std::move(found->value);
        return value;
    }

    // Whether there was anything to remove.
    bool remove(const std::string& name, const PickLine& unwanted) {
        bool removed = false;
        for (std::size_t i = 0; i < lines_.size();) {
            const auto found = read_assignment(lines_[i], syntax_);
            if (!found || found->name != name ||
                (unwanted && !unwanted(name, found->value.value_or("")))) {
                ++i;
                continue;
            }
            removed = true;
            const std::size_t end = i + lines_of_command(lines_, i, syntax_);
            const auto line = lines_.begin() + static_cast<std::ptrdiff_t>(i);
            const bool needed = is_needed(lines_, i, end);
            if (needed) *line = line->substr(0, line->find_first_not_of(kBlanks)) + ":";
            lines_.erase(line + needed, lines_.begin() + static_cast<std::ptrdiff_t>(end));
        }
        return removed;
    }

    void add(const std::string& name, const std::string& value) {
        const bool fish = syntax_ == Syntax::Fish;
        lines_.push_back((fish ? "set -gx " + name + " " : "export " + name + "=") +
                         quote(value, syntax_));
    }

    core::Result<void> save() {
        std::string text = core::join(lines_, "\n");
        if (!lines_.empty()) text += '\n';
        if (text == text_) return {};
        if (auto made = core::make_directories(path_.parent_path()); !made) return made;
        const fs::path copy = path_.string() + ".ravo-backup";
        std::error_code error;
        if (!text_.empty() && !fs::exists(copy, error))
            if (auto kept = core::replace_file(copy, text_); !kept) return kept;
        return core::replace_file(path_, text, core::Access::AsBefore);
    }

private:
    fs::path path_;
    Syntax syntax_;
    std::string text_;
    Lines lines_;
};

}  // namespace

core::Result<void> set_user_env(User& user, const std::map<std::string, std::string>& variables,
                                const std::vector<std::string>& cleared) {
    for (const auto& [name, value] : variables) {
        if (auto checked = check_variable_name(name); !checked) return checked;
        if (value.find_first_of(std::string_view("\n\r\0", 3)) != value.npos)
            return core::Error{fmt::format("环境变量 {} 的值不能包含换行", name)};
    }
    StartUpFile file(user);
    if (auto read = file.read(); !read) return read;
    std::vector<std::string> removed;
    for (const auto& name : cleared)
        if (file.remove(name, {})) removed.push_back(name);
    for (const auto& [name, value] : variables) {
        file.remove(name, {});
        file.add(name, value);
    }
    if (auto saved = file.save(); !saved) return saved;
    for (const auto& name : removed) user.environment.remove(name);
    for (const auto& [name, value] : variables) user.environment.set(name, value);
    return {};
}

core::Result<void> unset_user_env(User& user, const std::vector<std::string>& names,
                                  const PickLine& unwanted) {
    StartUpFile file(user);
    if (!file.read()) return {};  // then there is nothing of ours to remove
    std::vector<std::string> removed;
    for (const auto& name : names)
        if (file.remove(name, unwanted)) removed.push_back(name);
    if (removed.empty()) return {};
    if (auto saved = file.save(); !saved) return saved;
    for (const auto& name : removed)
        if (const auto value = user.environment.get(name);
            value && (!unwanted || unwanted(name, *value)))
            user.environment.remove(name);
    return {};
}

std::optional<std::string> read_user_env(const User& user, const std::string& name) {
    StartUpFile file(user);
    if (!file.read()) return std::nullopt;
    return file.value_of(name);
}

core::Result<void> check_variable_name(std::string_view name) {
    const auto is_letter = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    };
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (!name.empty() && is_letter(name.front()) &&
        std::ranges::all_of(name, [&](char c) { return is_letter(c) || is_digit(c); }))
        return {};
    return core::Error{fmt::format("环境变量名不合法：{}", name)};
}

std::string shell_quoted(std::string_view text) {
    return quote(std::string(text), Syntax::Posix);
}

}  // namespace ravo::takeover
