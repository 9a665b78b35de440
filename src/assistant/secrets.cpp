#include "assistant/secrets.hpp"

#include <fnmatch.h>

#include <algorithm>
#include <span>

#include "assistant/command_word.hpp"
#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

namespace fs = std::filesystem;

// A program with its arguments.
struct Call {
    std::string program;
    std::span<const ShellWord> arguments;

    explicit Call(const ShellCommand& command) {
        constexpr std::string_view kShellWords[] = {"if", "then", "elif", "else"};
        std::size_t name = effective_command_word(command);
        while (name < command.words.size() && is_one_of(command.words[name].text, kShellWords))
            ++name;
        if (name == command.words.size()) return;
        program = core::ascii_lower(command_base(command.words[name].text));
        arguments = std::span(command.words).subspan(name + 1);
    }

    // Of the commands that only look around, those that tell nothing of what is in a file.
    bool is_blind() const {
        constexpr std::string_view kBlind[] = {
            "",        "ls",      "pwd",      "echo",     "printf",   "date", "stat",
            "find",    "du",      "df",       "ps",       "popd",     "type", "which",
            "whereis", "dirname", "basename", "realpath", "readlink", "true", "false",
            "id",      "whoami",  "uname",    "printenv", "open",     "cmd",  "invoke-item",
            "cmd.exe", "cd",      "pushd",    "xdg-open", "[",        "fi"};
        return is_one_of(program, kBlind);
    }

    bool tells_variables() const {
        return program.empty() || program == "printenv" ||  // `env` alone is no program here
               std::any_of(arguments.begin(), arguments.end(), [this](const ShellWord& word) {
                   // `ps e`, other than `ps -e`, tells those of all programs.
                   return word.varies ||
                          (program == "ps" && !is_option(word) && core::contains(word.text, "e"));
               });
    }

    // Whether lines come out whole: a key that is cut or rewritten can't be found and masked.
    bool keeps_lines() const {
        constexpr std::string_view kKeeping[] = {"cat", "head", "tail", "grep",
                                                 "nl",  "wc",   "sort", "uniq"};
        if (program == "sed")
            return arguments.size() > 1 && arguments[0].text == "-n" &&
                   arguments[1].text.find_first_not_of("0123456789,$p") == std::string::npos;
        return is_one_of(program, kKeeping) &&
               std::none_of(arguments.begin(), arguments.end(), [](const ShellWord& word) {
                   return is_option(word) &&
                          word.text.find_first_not_of("-ilnvwE0123456789") != std::string::npos;
               });
    }
};

fs::path real(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::canonical(path, error);
    return error ? fs::path() : real;
}

bool is_in(const fs::path& path, const fs::path& folder) {
    return !folder.empty() &&
           std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first ==
               folder.end();
}

// Follows a command line from folder to folder. What isn't certain counts as a secret.
class Lookout {
public:
    Lookout(const Shell& shell, const fs::path& config_dir, bool lines_are_whole)
        : home_(real(shell.environment.get("HOME").value_or(""))),
          config_dir_(real(config_dir)),
          lines_are_whole_(lines_are_whole),
          folders_{real(shell.directory)} {}

    bool sees_secrets(const ShellCommand& command) {
        for (const Redirection& redirection : command.redirections)
            if (redirection.sign == "<" && may_be_secret(redirection.target)) return true;
        const Call call(command);
        const auto& arguments = call.arguments;
        if (call.program == "cd" || call.program == "pushd") return !follow(arguments);
        if (call.is_blind())
            return call.tells_variables() && (!lines_are_whole_ || call.program == "printf");
        follows_links_ = call.program == "diff";
        searches_folders_ = follows_links_ || call.program == "rg" || call.program == "git";
        for (const ShellWord& word : arguments) {
            if (!is_option(word)) continue;
            // Names of files that stand in a file.
            if (word.text.starts_with("--fi") && (call.program == "sort" || call.program == "wc"))
                return true;
            searches_folders_ |= core::contains_any(word.text, {"r", "R"});
            follows_links_ |= core::contains_any(word.text, {"R", "L", "--f", "--d"});
        }
        return may_be_secret({"."}) ||
               std::any_of(arguments.begin(), arguments.end(),
                           [this](const ShellWord& word) { return may_be_secret(word); });
    }

private:
    // False when nobody knows where it goes.
    bool follow(std::span<const ShellWord> arguments) {
        const ShellWord target = arguments.empty() ? ShellWord{"~"} : arguments[0];
        const std::string name = with_home(target.text, home_.string());
        if (arguments.size() > 1 || target.varies || target.pattern || name.starts_with('-') ||
            name.starts_with('~'))
            return false;
        // Or it stays where it was: a command before it may have failed.
        for (std::size_t i = 0, count = folders_.size(); i < count; ++i) {
            fs::path folder = real(folders_[i] / name);
            if (!folder.empty() &&
                std::find(folders_.begin(), folders_.end(), folder) == folders_.end())
                folders_.push_back(std::move(folder));
        }
        return folders_.size() < 50;
    }

    bool may_be_secret(const ShellWord& word) {
        const std::string text = with_home(word.text, home_.string());
        // Which files a search leaves out: "--include=*.{js,ts}" names none to be read.
        if ((text.starts_with("--include=") || text.starts_with("--exclude")) &&
            text.find_first_of("$`") == std::string::npos)
            return false;
        if (word.varies || (text.starts_with('~') && text.size() > 1) ||
            core::contains_any(text, {"ARGV", "ENVIRON"}))  // of awk
            return true;
        // A file may follow the letter of its option at once.
        for (std::size_t at = is_option(word) ? 2 : 0; at < text.size(); ++at) {
            for (const fs::path& folder : folders_)
                if (word.pattern ? matches_secret(folder / text.substr(at))
                                 : is_secret(folder / text.substr(at)))
                    return true;
            if (!is_option(word)) break;
        }
        return false;
    }

    bool matches_secret(const fs::path& pattern) {
        const std::string name = pattern.filename();
        const fs::path folder = pattern.parent_path();
        if (name.starts_with('.') || folder.string().find_first_of("*?[") != std::string::npos)
            return true;
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
            if (--patience_ < 0 ||
                (::fnmatch(name.c_str(), entry->path().filename().c_str(), FNM_PERIOD) == 0 &&
                 is_secret(entry->path())))
                return true;
        return false;
    }

    bool is_secret(const fs::path& written) {
        if (--patience_ < 0) return true;
        // What processes see: their folders, and the environment that they were given. Our own
        // folder is not that of the command: "/proc/self/cwd/.." can't be followed from here.
        for (const std::string name : {written, written.lexically_normal()})
            if (name.starts_with("/proc/") && name.find('/', 6) != std::string::npos) return true;
        const fs::path path = real(written);
        std::error_code error;
        if (path.empty()) return false;
        if (!fs::is_directory(path, error)) return lies_secret(path);
        return searches_folders_ && (lies_secret(path) || (follows_links_ && has_way_out(path)));
    }

    // By a link to a file with keys, or to a folder elsewhere.
    bool has_way_out(const fs::path& folder) {
        constexpr auto kReadable = fs::directory_options::skip_permission_denied;
        std::error_code error, gone;
        for (fs::recursive_directory_iterator entry(folder, kReadable, error), end; entry != end;
             entry.increment(error)) {
            if (--patience_ < 0) return true;
            if (!entry->is_symlink(gone)) continue;
            const fs::path target = real(entry->path());
            if (!is_in(target, folder) && (fs::is_directory(target, gone) || lies_secret(target)))
                return true;
        }
        return bool(error);
    }

    bool lies_secret(const fs::path& path) const {
        if (is_in(path, config_dir_)) {
            const std::string inside = path.lexically_relative(config_dir_);
            if (inside == "config.toml" && lines_are_whole_) return false;
            return !inside.starts_with("projects") && !inside.starts_with("skills/skills") &&
                   !inside.starts_with("ravo.log");
        }
        return is_in(config_dir_, path) || is_in(home_, path) ||
               (is_in(path, home_) && path.lexically_relative(home_).string().starts_with('.'));
    }

    const fs::path home_, config_dir_;
    const bool lines_are_whole_;
    std::vector<fs::path> folders_;  // in which the next command may run
    bool searches_folders_ = false;  // whether that command does
    bool follows_links_ = false;
    int patience_ = 10'000;  // for names: a model may write a great many
};

// What stands behind the names of keys: a file makes no sense while somebody edits it.
void add_written_keys(std::string_view toml, std::vector<std::string>& secrets) {
    for (const std::string_view line : core::split(toml, '\n')) {
        const std::size_t sign = line.find('=');
        if (sign == std::string_view::npos || !core::contains(line.substr(0, sign), "key"))
            continue;
        const std::size_t begin = line.find_first_not_of(" \t\r\"'", sign + 1);
        if (begin == std::string_view::npos) continue;
        secrets.emplace_back(line.substr(begin, line.find_first_of(" \t\r\"'", begin) - begin));
    }
}

}  // namespace

bool may_read_secrets(std::string_view command, const Shell& shell, const fs::path& config_dir) {
    const ShellText text = read_shell(command);
    const auto& commands = text.commands;
    const bool lines_are_whole =
        std::all_of(commands.begin(), commands.end(), [](const ShellCommand& each) {
            const Call call(each);
            return call.is_blind() || call.keeps_lines();
        });
    Lookout lookout(shell, config_dir, lines_are_whole);
    return std::any_of(commands.begin(), commands.end(),
                       [&](const ShellCommand& each) { return lookout.sees_secrets(each); });
}

std::vector<std::string> known_secrets(const app::AppRuntime& runtime) {
    std::vector<std::string> secrets;
    const settings::ConfigSnapshot config = runtime.config_store->config();
    secrets.push_back(config->gateway_client_api_key);
    for (const auto& provider : config->providers) secrets.push_back(provider.api_key);
    const auto file = core::read_file(runtime.config_store->paths().config_file);
    if (file) add_written_keys(*file, secrets);
    for (const auto& pool : runtime.stores->key_pools.copy().pools)
        for (const auto& entry : pool.keys) secrets.push_back(entry.key);
    for (const auto& key : runtime.stores->client_keys.copy().keys) secrets.push_back(key.key);
    for (const std::string& line : runtime.environment().lines()) {
        const std::size_t end = line.find('=');
        const auto name = std::string_view(line).substr(0, end);
        for (const std::string_view ending : {"KEY", "TOKEN", "SECRET", "PASSWORD"})
            if (name.ends_with(ending)) secrets.push_back(line.substr(end + 1));
    }
    std::erase_if(secrets, [](const std::string& secret) { return secret.size() < 6; });
    // Local servers are content with "ollama" and the like, which are keys only between quotes.
    for (std::string& secret : secrets)
        if (secret.size() < 20 && secret.find_first_of("0123456789") == std::string::npos)
            secret = core::quoted(secret);
    // One may begin like another.
    std::sort(secrets.begin(), secrets.end(),
              [](const auto& a, const auto& b) { return a.size() > b.size(); });
    return secrets;
}

}  // namespace ravo::assistant
