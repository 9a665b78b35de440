#include "platform/login_shell.hpp"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/spawn.hpp"

namespace ravo::platform {

void complete_shell(core::Environment& environment) {
    if (const auto shell = environment.get("SHELL"); shell && !shell->empty()) return;
    if (const passwd* account = ::getpwuid(::getuid()); account && account->pw_shell)
        environment.set("SHELL", account->pw_shell);
}

void complete_zsh_folder(core::Environment& environment, const std::filesystem::path& home) {
    using namespace std::chrono_literals;
    const auto is_set = [&](std::string_view name) {
        return !environment.get(name).value_or("").empty();
    };
    const std::string shell = environment.get("SHELL").value_or("");
    if (!shell.ends_with("/zsh") || home.empty() || is_set("ZDOTDIR")) return;
    const auto of_system = core::read_file("/etc/zsh/zshenv");
    if (!core::is_entry(home / ".zshenv") && !(of_system && core::contains(*of_system, "ZDOTDIR")))
        return;
    // The user's start-up files may print texts, too. They come before the folder.
    core::Environment as_at_login = environment;
    as_at_login.set("HOME", home.string());
    const auto asked = run_hidden({shell, {"-c", "print -rn -- \"\n$ZDOTDIR\""}, as_at_login}, 5s);
    if (!asked || !asked->succeeded()) return;
    const std::string folder = asked->output.substr(asked->output.rfind('\n') + 1);
    environment.set("ZDOTDIR", folder.empty() ? home.string() : folder);
}

std::filesystem::path shell_rc_path(const core::Environment& environment,
                                    const std::filesystem::path& home) {
    const std::filesystem::path base = home.empty() ? "." : home;
    const std::string shell = environment.get("SHELL").value_or("");
    if (shell.ends_with("/bash")) return base / ".bashrc";
    const auto folder = [&](std::string_view variable, const std::filesystem::path& usual) {
        const std::string named = environment.get(variable).value_or("");
        return named.starts_with('/') ? std::filesystem::path(named) : usual;
    };
    if (shell.ends_with("/fish"))
        return folder("XDG_CONFIG_HOME", base / ".config") / "fish/config.fish";
    return folder("ZDOTDIR", base) / ".zshrc";
}

std::filesystem::path login_file_path(const core::Environment& environment,
                                      const std::filesystem::path& home) {
    const std::filesystem::path base = home.empty() ? "." : home;
    const std::filesystem::path start_up_file = shell_rc_path(environment, home);
    const std::string shell = environment.get("SHELL").value_or("/bin/zsh");
    std::filesystem::path file = base / ".profile";
    if (shell.ends_with("/fish")) return {};
    if (shell.ends_with("/zsh")) {
        file = start_up_file.parent_path() / ".zlogin";
        if (!core::is_entry(file)) return {};
    }
    if (shell.ends_with("/bash"))  // reads only the first of its files
        for (const auto* name : {".bash_login", ".bash_profile"})
            if (core::is_entry(base / name)) file = base / name;
    std::error_code ignored;
    return std::filesystem::equivalent(file, start_up_file, ignored) ? std::filesystem::path()
                                                                     : file;
}

std::size_t last_line_read(const core::Environment& environment,
                           const std::filesystem::path& start_up_file) {
    using namespace std::chrono_literals;
    const std::string shell = environment.get("SHELL").value_or(""), file = start_up_file.string();
    const bool is_zsh = shell.ends_with("/zsh");
    // The shell prints the place of each command that it runs. Commands in the background may print
    // late, so their places don't count. Bash puts a number before them. Zsh leaves them out,
    // because it takes the function TRAPQUIT from commands in the background.
    const std::string show_places =
        is_zsh ? "TRAPQUIT() { : }; setopt promptsubst; PS4='+${functions[TRAPQUIT]:+ %x:%I }'"
               : "PS4='+ ${BASH_SUBSHELL#0}$BASH_SOURCE:$LINENO '";
    const std::string trace = show_places + "; set -x; . " + shell_quoted(file) + "; kill -9 0";
    const char* no_files = is_zsh ? "-f" : "--norc";
    const auto traced = run_hidden({shell, {no_files, "-ic", trace}, environment}, 5s);
    const std::string place = " " + file + ":";
    const auto last = traced ? traced->error_output.rfind(place) : std::string::npos;
    if (last == std::string::npos) return 0;
    return std::strtoul(traced->error_output.c_str() + last + place.size(), nullptr, 10);
}

std::string path_in_new_terminal(const core::Environment& environment) {
    using namespace std::chrono_literals;
    constexpr std::string_view kMark = "\nravo:";
    const std::string shell = environment.get("SHELL").value_or("");
    // The shell also ends what the file has started, because that keeps the output open.
    const auto asked =
        run_hidden({shell, {"-ic", R"(printf '\nravo:%s\n' "$PATH"; kill -9 0)"}, environment}, 5s);
    const auto at = asked ? asked->output.rfind(kMark) : std::string::npos;
    if (at == std::string::npos) return environment.get("PATH").value_or("");
    const auto start = at + kMark.size();
    return asked->output.substr(start, asked->output.find('\n', start) - start);
}

std::string shell_quoted(std::string_view text) {
    return "'" + core::replace_all(std::string(text), "'", "'\\''") + "'";
}

std::string shell_word(const std::string& text) {
    constexpr std::string_view kPlain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_./:@%+=,-";
    const bool is_plain = !text.empty() && text.find_first_not_of(kPlain) == text.npos;
    return is_plain ? text : shell_quoted(text);
}

}  // namespace ravo::platform
