#include "platform/login_shell.hpp"

#include <pwd.h>
#include <unistd.h>

#include "core/text.hpp"

namespace ravo::platform {

void complete_shell(core::Environment& environment) {
    if (const auto shell = environment.get("SHELL"); shell && !shell->empty()) return;
    if (const passwd* account = ::getpwuid(::getuid()); account && account->pw_shell)
        environment.set("SHELL", account->pw_shell);
}

std::filesystem::path shell_rc_path(const core::Environment& environment,
                                    const std::filesystem::path& home) {
    const std::filesystem::path base = home.empty() ? "." : home;
    const std::string shell = environment.get("SHELL").value_or("");
    if (shell.ends_with("/bash")) return base / ".bashrc";
    if (shell.ends_with("/fish")) return base / ".config/fish/config.fish";
    return base / ".zshrc";
}

std::string shell_quoted(std::string_view text) {
    return "'" + core::replace_all(std::string(text), "'", "'\\''") + "'";
}

}  // namespace ravo::platform
