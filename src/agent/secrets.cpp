/*
 * Judges whether a shell command could show the user's keys, and gathers the keys that the program
 * knows. The command text is split into single commands, which go in their order to one Lookout.
 * That object keeps the folders in which the next command may run, so a cd changes how later paths
 * are read, and the first command that may see a secret settles the answer. Paths are resolved on
 * the real file system, so the answer depends on the files and links that exist at that moment.
 * The list of known keys is built separately, from the settings, the stores and the environment.
 */
#include "agent/secrets.hpp"

#include <fnmatch.h>

#include <algorithm>
#include <span>

#include "agent/command_word.hpp"
#include "core/text.hpp"

namespace ravo::agent {
namespace {

namespace fs = std::filesystem;

// Of the commands that only look around, those that tell nothing of what is in a file.
constexpr std::string_view kBlind[] = {
    "ls",       "pwd",  "echo",        "printf",   "date",    "stat",    "find",    "du",
    "df",       "ps",   "popd",        "type",     "which",   "whereis", "dirname", "basename",
    "realpath", "true", "false",       "readlink", "id",      "whoami",  "uname",   "printenv",
    "open",     "cmd",  "invoke-item", "cmd.exe",  "xdg-open"};

// A lone "-" is no option.
bool is_option(const ShellWord& word) {
    return word.text.size() > 1 && word.text.starts_with('-');
}

// Follows links and removes "..". A path that doesn't exist or can't be resolved comes back empty,
// and the callers rely on that.
fs::path real(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::canonical(path, error);
    return error ? fs::path() : real;
}

// Compares whole components, so "/a/bc" is not in "/a/b", while a folder is in itself. Both paths
// must have been resolved before. The test for an empty folder is needed because an empty range
// would match every path.
bool is_in(const fs::path& path, const fs::path& folder) {
    return !folder.empty() &&
           std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first ==
               folder.end();
}

// Follows a command line from folder to folder. What isn't certain counts as a secret.
class Lookout {
public:
    Lookout(const Shell& shell, const fs::path& config_dir)
        : home_(real(shell.environment.get("HOME").value_or(""))),
          config_dir_(real(config_dir)),
          folders_{real(shell.directory)} {}

    // Input redirections come first, because they count even for a program that is listed as
    // blind.
    bool sees_secrets(const ShellCommand& command) {
        for (const Redirection& redirection : command.redirections)
            if (redirection.sign == "<" && may_be_secret(redirection.target)) return true;
        const std::size_t name = effective_command_word(command);
        if (name == command.words.size()) return false;
        const std::string program = core::ascii_lower(command_base(command.words[name].text));
        const auto arguments = std::span(command.words).subspan(name + 1);
        // A cd shows nothing itself. It only counts when its goal is unknown, because then no
        // later path can be judged.
        if (program == "cd" || program == "pushd") return !follow(arguments);
        if (std::find(std::begin(kBlind), std::end(kBlind), program) != std::end(kBlind))
            return false;
        // Must be set before the checks below, since is_secret reads it: a folder only counts for
        // a command that searches folders. An r or R anywhere in an option is enough, as in "-rn".
        searches_folders_ =
            program == "rg" ||
            std::any_of(arguments.begin(), arguments.end(), [](const auto& word) {
                return is_option(word) && word.text.find_first_of("rR") != std::string::npos;
            });
        // A search may name no folder and then starts where it runs, so "." is judged as if it had
        // been written.
        return may_be_secret({"."}) ||
               std::any_of(arguments.begin(), arguments.end(),
                           [this](const ShellWord& word) { return may_be_secret(word); });
    }

private:
    // False when nobody knows where it goes.
    bool follow(std::span<const ShellWord> arguments) {
        const ShellWord target = arguments.empty() ? ShellWord{"~"} : arguments[0];
        const std::string name = with_home(target.text, home_.string());
        // More than one argument, a variable, a pattern, "-" or a "~" that is still there, as in
        // "~root", leave the goal open.
        if (arguments.size() > 1 || target.varies || target.pattern || name.starts_with('-') ||
            name.starts_with('~'))
            return false;
        // Or it stays where it was: a command before it may have failed.
        for (std::size_t i = 0, count = folders_.size(); i < count; ++i) {
            // The count was taken before the loop, so folders added here are not followed again by
            // the same cd. If "/p/src" exists, "cd src" turns {/p} into {/p, /p/src}; "cd .." then
            // adds only "/", because "/p" is already there.
            fs::path folder = real(folders_[i] / name);
            if (std::find(folders_.begin(), folders_.end(), folder) == folders_.end())
                folders_.push_back(std::move(folder));
        }
        // One cd can double the list, so it is bounded. From 50 folders on, the goal counts as
        // unknown.
        return folders_.size() < 50;
    }

    bool may_be_secret(const ShellWord& word) const {
        const std::string text = with_home(word.text, home_.string());
        // The value of a variable isn't known here, and a "~name" that was not replaced means the
        // home of somebody else.
        if (word.varies || (text.starts_with('~') && text.size() > 1)) return true;
        // A file may follow the letter of its option at once.
        for (std::size_t at = is_option(word) ? 2 : 0; at < text.size(); ++at) {
            // The word is tried from every possible folder, and an option also from every position
            // after its second character. "-f../keys" is thus tried as "../keys", and
            // "--from=keys" reaches "keys" after some useless tries.
            for (const fs::path& folder : folders_)
                if (word.pattern ? matches_secret(folder / text.substr(at))
                                 : is_secret(folder / text.substr(at)))
                    return true;
            // A plain word is one path and is only tried whole.
            if (!is_option(word)) break;
        }
        return false;
    }

    bool matches_secret(const fs::path& pattern) const {
        const std::string name = pattern.filename();
        const fs::path folder = pattern.parent_path();
        // Hidden names and patterns in the folder part are not expanded; they count as secret at
        // once.
        if (name.starts_with('.') || folder.string().find_first_of("*?[") != std::string::npos)
            return true;
        std::error_code error;
        // With FNM_PERIOD a "*" doesn't match a leading dot, just as in a shell. A folder that
        // can't be opened gives the end iterator, and so no match.
        for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
            if (::fnmatch(name.c_str(), entry->path().filename().c_str(), FNM_PERIOD) == 0 &&
                is_secret(entry->path()))
                return true;
        return false;
    }

    bool is_secret(const fs::path& written) const {
        // What processes see: their folders, and the environment that they were given.
        const std::string normal = written.lexically_normal();
        // Position 6 is right after "/proc/". "/proc/cpuinfo" has no further slash and passes;
        // "/proc/self/environ" has one. This comes before the path is resolved, because an
        // unresolved path counts as no secret.
        if (normal.starts_with("/proc/") && normal.find('/', 6) != std::string::npos) return true;
        // Links are followed, so a harmless name that leads to a key file is judged by its target.
        const fs::path path = real(written);
        std::error_code error;
        if (path.empty() || (fs::is_directory(path, error) && !searches_folders_)) return false;
        // This is decided before the rule for hidden files: the configuration may itself lie in a
        // hidden folder, and its projects would then all be secret. The folder itself is "." here
        // and matches none of the three beginnings, so searching it counts.
        if (is_in(path, config_dir_)) {
            const std::string inside = path.lexically_relative(config_dir_);
            return !inside.starts_with("projects") && !inside.starts_with("store/skills") &&
                   !inside.starts_with("ravo.log");
        }
        // The first two tests catch a search that starts at or above the configuration or the
        // home, such as one of "/". The last takes what is hidden directly in the home: ".bashrc",
        // but not "notes.txt".
        return is_in(config_dir_, path) || is_in(home_, path) ||
               (is_in(path, home_) && path.lexically_relative(home_).string().starts_with('.'));
    }

    const fs::path home_, config_dir_;
    std::vector<fs::path> folders_;  // in which the next command may run
    bool searches_folders_ = false;  // whether that command does
};

}  // namespace

bool may_read_secrets(std::string_view command, const Shell& shell, const fs::path& config_dir) {
    const ShellText text = read_shell(command);
    Lookout lookout(shell, config_dir);
    return std::any_of(text.commands.begin(), text.commands.end(),
                       [&](const ShellCommand& each) { return lookout.sees_secrets(each); });
}

std::vector<std::string> known_secrets(const app::AppRuntime& runtime) {
    std::vector<std::string> secrets;
    const settings::ConfigSnapshot config = runtime.config_store->config();
    secrets.push_back(config->gateway_client_api_key);
    for (const auto& provider : config->providers) secrets.push_back(provider.api_key);
    for (const auto& pool : runtime.stores->key_pools.copy().pools)
        for (const auto& entry : pool.keys) secrets.push_back(entry.key);
    for (const auto& key : runtime.stores->client_keys.copy().keys) secrets.push_back(key.key);
    // The value starts after the first "=", so "A_TOKEN=x=y" gives "x=y". Endings are compared in
    // capitals only.
    for (const std::string& line : runtime.environment().lines()) {
        const std::size_t end = line.find('=');
        const auto name = std::string_view(line).substr(0, end);
        for (const std::string_view ending : {"KEY", "TOKEN", "SECRET", "PASSWORD"})
            if (name.ends_with(ending)) secrets.push_back(line.substr(end + 1));
    }
    // One may begin like another.
    std::sort(secrets.begin(), secrets.end(),
              [](const auto& a, const auto& b) { return a.size() > b.size(); });
    // If "ab" were masked before "abcd", the "cd" of the longer key would stay readable.
    return secrets;
}

}  // namespace ravo::agent
