#include "assistant/secrets.hpp"

#include <fnmatch.h>

#include <algorithm>
#include <span>

#include "assistant/command_folders.hpp"
#include "assistant/read_only.hpp"
#include "assistant/repositories.hpp"
#include "assistant/secret_files.hpp"
#include "core/json.hpp"
#include "core/text.hpp"
#include "gateway/policy/stores.hpp"

namespace ravo::assistant {
namespace {

namespace fs = std::filesystem;

// Returns whether the word holds a variable that may be a secret.
bool tells_variable(const ShellWord& word) {
    return word.varies && word.text != "$PWD";
}

// A program with its arguments.
struct Call {
    std::string program;
    std::span<const ShellWord> arguments;

    explicit Call(const ShellCommand& command) {
        constexpr std::string_view kShellWords[] = {"if", "then", "elif", "else"};
        std::size_t name = effective_command_word(command);
        while (name < command.words.size() &&
               core::is_one_of(command.words[name].text, kShellWords))
            ++name;
        if (name == command.words.size()) return;
        program = core::ascii_lower(command_base(command.words[name].text));
        arguments = std::span(command.words).subspan(name + 1);
    }

    // Returns whether the program prints nothing from inside files. Only for commands that change
    // nothing.
    bool is_blind() const {
        return prints_no_file(program) || core::is_one_of(program, {"", "[", "fi"});
    }

    // Returns whether a search certainly names the files or folders to search. Otherwise it may
    // search the current folder. A word after an option isn't counted, because it may be the value
    // of the option.
    bool names_places() const {
        std::string letters = "nilwvhoscuFPHILqxz";  // options without a value
        if (program != "rg") letters += "rRE";
        int words = 0;
        bool may_be_value = false;
        for (const ShellWord& word : arguments) {
            if (!is_option(word) && !may_be_value) ++words;
            may_be_value =
                is_option(word) && word.text.find_first_not_of(letters, 1) != std::string::npos;
        }
        return words > 1 && program != "git";
    }

    bool tells_variables() const {
        return program.empty() || program == "printenv" ||  // `env` alone has no program
               std::ranges::any_of(arguments, tells_variable);
    }

    // Returns whether the program may print a part of a word. Only for programs that are blind.
    bool cuts_words() const {
        return program == "printf" || program == "basename" || program == "dirname";
    }

    // Returns whether `ps` prints the variables of other processes. `ps e` does, `ps -e` doesn't.
    // On macOS, `ps -E` does, too.
    // The secrets in these variables are unknown here, so they can't be masked.
    bool tells_variables_of_others() const {
        if (program != "ps") return false;
        bool may_be_value = false;
        for (const ShellWord& word : arguments) {
            if (!is_option(word) && !may_be_value && core::contains(word.text, "e")) return true;
            if (is_option(word) && core::contains(word.text, "E")) return true;
            may_be_value =
                is_option(word) &&
                std::string_view("CGOUgkopqstu").find(word.text.back()) != word.text.npos;
        }
        return false;
    }

    // Returns whether the program prints only whole lines. A key that is cut or rewritten can't be
    // found and masked.
    bool keeps_lines() const {
        constexpr std::string_view kKeeping[] = {"cat", "head", "tail", "grep",
                                                 "nl",  "wc",   "sort", "uniq"};
        if (program == "sed")
            return arguments.size() > 1 && arguments[0].text == "-n" &&
                   arguments[1].text.find_first_not_of("0123456789,$p") == std::string::npos;
        return core::is_one_of(program, kKeeping) &&
               std::none_of(arguments.begin(), arguments.end(), [](const ShellWord& word) {
                   return is_option(word) &&
                          word.text.find_first_not_of("-ilnvwE0123456789") != std::string::npos;
               });
    }
};

bool is_in(const fs::path& path, const fs::path& folder) {
    return !folder.empty() &&
           std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first ==
               folder.end();
}

// Which files a command reads when it gets a folder as an argument.
struct Search {
    bool in_folders = false;
    bool by_names = false;  // reads the files in the folder, so their names are checked
    bool hidden = true;
    bool follows_links = false;
    std::vector<std::string> only = {}, without_folders = {};  // patterns of names

    explicit Search(const Call& call) {
        follows_links = call.program == "diff";
        in_folders = follows_links || call.program == "rg" || call.program == "git";
        by_names = call.program != "git";  // git reads only the files that it tracks
        hidden = call.program != "rg";
        for (const ShellWord& word : call.arguments) {
            if (!is_option(word)) continue;
            const std::string& text = word.text;
            in_folders |= call.program == "grep" && searches_folders(text);
            follows_links |=
                call.program != "git" && core::contains_any(text, {"R", "L", "--f", "--d"});
            hidden |= core::contains_any(text, {"u", ".", "--hidden"});
            by_names |= text == "--no-index";
            constexpr std::string_view kOnly = "--include=", kWithout = "--exclude-dir=";
            if (text.starts_with(kOnly)) only.push_back(extended(text.substr(kOnly.size())));
            if (text.starts_with(kWithout))
                without_folders.push_back(extended(text.substr(kWithout.size())));
        }
    }

    bool reads(const std::string& name) const {
        return (hidden || !name.starts_with('.')) && (only.empty() || matches(only, name));
    }
    bool enters(const std::string& name) const {
        // Public packages hold keys for their tests. These keys are no secrets.
        return name != "node_modules" && name != "site-packages" &&
               (hidden || !name.starts_with('.')) && !matches(without_folders, name);
    }

private:
    // Whether an option of grep makes it search folders: "-rn", "-d recurse", "--recursive".
    static bool searches_folders(std::string_view option) {
        if (!option.starts_with("--")) return option.find_first_of("rRd") != option.npos;
        return option.starts_with("--rec") || option.starts_with("--de") ||
               option.starts_with("--di");
    }
    // Returns the pattern in the form that fnmatch() understands: "*.{js,ts}" becomes "*.@(js|ts)".
    static std::string extended(std::string pattern) {
        if (!core::contains(pattern, "{")) return pattern;
        for (const auto& [from, to] : {std::pair("{", "@("), {",", "|"}, {"}", ")"}})
            pattern = core::replace_all(std::move(pattern), from, to);
        return pattern;
    }
    static bool matches(const std::vector<std::string>& patterns, const std::string& name) {
        return std::ranges::any_of(patterns, [&](const std::string& pattern) {
            return ::fnmatch(pattern.c_str(), name.c_str(), FNM_EXTMATCH) == 0;
        });
    }
};

// Checks the commands of a line in their order, and follows them from folder to folder. A file
// counts as secret when in doubt.
class Lookout {
public:
    Lookout(const Shell& shell, const fs::path& config_dir, bool lines_are_whole)
        : home_(real_path(shell.environment.get("HOME").value_or(""))),
          config_dir_(real_path(config_dir)),
          environment_(shell.environment),
          lines_are_whole_(lines_are_whole),
          folders_(shell) {}

    bool sees_secrets(const ShellCommand& command) {
        for (const Redirection& redirection : command.redirections)
            if ((redirection.sign == "<" && may_be_secret(redirection.target)) ||
                (redirection.sign == "<<<" && tells_variable(redirection.target) &&
                 !lines_are_whole_))
                return true;
        const Call call(command);
        const auto& arguments = call.arguments;
        if (call.program == "cd" || call.program == "pushd") return !folders_.follow(arguments);
        if (call.is_blind())
            return call.tells_variables_of_others() ||
                   (call.tells_variables() && (!lines_are_whole_ || call.cuts_words()));
        search_ = Search(call);
        for (const ShellWord& word : arguments) {
            // With this option, the names of the files to read stand in another file.
            if (word.text.starts_with("--fi") && (call.program == "sort" || call.program == "wc"))
                return true;
        }
        if (call.program == "git" && git_shows_secrets(arguments)) return true;
        return (!call.names_places() && may_be_secret({"."})) ||
               std::any_of(arguments.begin(), arguments.end(),
                           [this](const ShellWord& word) { return may_be_secret(word); });
    }

private:
    bool git_shows_secrets(std::span<const ShellWord> arguments) const {
        // A word can name a file in a commit: "HEAD:.env".
        for (const ShellWord& word : arguments)
            if (const std::size_t colon = word.text.rfind(':');
                colon != std::string::npos && usually_holds_secrets(word.text.substr(colon + 1)))
                return true;
        return std::ranges::any_of(folders_.all(), [&](const fs::path& folder) {
            const auto files = files_shown_by_git(arguments, folder, environment_);
            return !files || std::ranges::any_of(*files, [](const std::string& file) {
                return usually_holds_secrets(file);
            });
        });
    }

    bool may_be_secret(const ShellWord& word) {
        const std::string text = with_home(word.text, home_.string());
        // These options only choose among the files of a search. "--include=*.{js,ts}" names no
        // file.
        if ((text.starts_with("--include=") || text.starts_with("--exclude")) &&
            text.find_first_of("$`") == std::string::npos)
            return false;
        if (word.varies || (text.starts_with('~') && text.size() > 1) ||
            core::contains_any(text, {"ARGV", "ENVIRON"}))  // variables of awk
            return true;
        // The name of a file may follow the letter of an option without a blank: "-fkeys.txt".
        for (std::size_t at = is_option(word) ? 2 : 0; at < text.size(); ++at) {
            for (const fs::path& folder : folders_.all())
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
        if (--patience_ < 0 || leads_to_process(written)) return true;
        const fs::path path = real_path(written);
        std::error_code error;
        if (path.empty()) return false;
        if (!fs::is_directory(path, error))
            return lies_secret(path) || usually_holds_secrets(path) ||
                   usually_holds_secrets(written);
        return search_.in_folders && (lies_secret(path) || finds_secret(path));
    }

    // Returns whether the path goes through the folder of a process, such as "/proc/self". That
    // folder shows the variables of the process, and has links to other folders. The links can't be
    // followed here: for the command, "self" is another process.
    static bool leads_to_process(const fs::path& path) {
        constexpr int kMostLinks = 40;
        if (path == "/dev/stdin") return false;
        std::vector<fs::path> ahead;  // the parts that are still to follow, the next one last
        const auto put_ahead = [&](const fs::path& parts) {
            const std::vector<fs::path> all(parts.begin(), parts.end());
            ahead.insert(ahead.end(), all.rbegin(), all.rend());
        };
        put_ahead(path);
        fs::path here;
        for (int links = 0; !ahead.empty() && links < kMostLinks;) {
            const fs::path part = std::move(ahead.back());
            ahead.pop_back();
            if (part == "..") here = here.parent_path();
            if (part == ".." || part == "." || part.empty()) continue;
            const fs::path next = here / part;  // only "/" when the part is "/"
            if (next.string().starts_with("/proc/") && here != "/proc") return true;
            std::error_code error;
            const fs::path target = fs::read_symlink(next, error);
            if (error) {
                here = next;
            } else {
                ++links;
                put_ahead(target);
            }
        }
        return !ahead.empty();
    }

    // Returns whether a search of the folder may read a secret, or follow a link to another folder.
    bool finds_secret(const fs::path& folder) {
        constexpr auto kReadable = fs::directory_options::skip_permission_denied;
        if (!search_.by_names && !search_.follows_links) return false;
        std::error_code error, gone;
        for (fs::recursive_directory_iterator entry(folder, kReadable, error), end; entry != end;
             entry.increment(error)) {
            if (--entries_ < 0) return true;
            const std::string name = entry->path().filename();
            if (entry->is_symlink(gone)) {
                if (!search_.follows_links) continue;
                const fs::path target = real_path(entry->path());
                if (!is_in(target, folder) &&
                    (fs::is_directory(target, gone) || lies_secret(target)))
                    return true;
            }
            if (entry->is_directory(gone)) {
                if (!search_.enters(name)) entry.disable_recursion_pending();
            } else if (search_.reads(name) && usually_holds_secrets(entry->path())) {
                return true;
            }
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
    const core::Environment& environment_;
    const bool lines_are_whole_;
    CommandFolders folders_;
    Search search_{Call(ShellCommand())};  // of the command that is checked now
    int patience_ = 10'000;  // how many paths are still checked; a model may write many
    int entries_ = 200'000;  // how many entries of folders are still checked
};

// Adds the values of all settings whose names contain "key". The file may be invalid, because the
// user may be editing it.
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

// Returns whether a variable with this name usually holds a secret.
bool names_secret(std::string_view variable) {
    constexpr std::string_view kEndings[] = {"key",
                                             "token",
                                             "secret",
                                             "password",
                                             "passwd",
                                             "passphrase",
                                             "_pass",
                                             "_pwd",
                                             "_pw",
                                             "_pat",
                                             "_auth",
                                             "_authtoken",
                                             "_jwt",
                                             "_cookie",
                                             "_credential",
                                             "_credentials",
                                             "secret_key_base",
                                             "connection_string",
                                             "webhook_url"};
    const std::string name = core::ascii_lower(variable);
    return std::ranges::any_of(kEndings,
                               [&](std::string_view ending) { return name.ends_with(ending); });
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
        std::string value = line.substr(end + 1);
        // Some variables hold the path of a file with the key, not the key itself.
        if (names_secret(std::string_view(line).substr(0, end)) && !core::is_entry(value))
            secrets.push_back(std::move(value));
    }
    std::erase_if(secrets, [](const std::string& secret) { return secret.size() < 6; });
    // Local servers accept simple words such as "ollama" as keys. Such a word counts as a key only
    // between quotes, because it is also an ordinary word.
    for (std::string& secret : secrets)
        if (secret.size() < 20 && secret.find_first_of("0123456789") == std::string::npos)
            secret = core::quoted(secret);
    // Longer secrets come first, because a long secret may begin with a short one.
    std::sort(secrets.begin(), secrets.end(),
              [](const auto& a, const auto& b) { return a.size() > b.size(); });
    return secrets;
}

}  // namespace ravo::assistant
