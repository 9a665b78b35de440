#include "platform/login_item.hpp"

#include <fmt/format.h>
#include <unistd.h>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/opener.hpp"
#include "platform/spawn.hpp"

namespace ravo::platform {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kLabel = "com.ravo.app";

std::string launch_agent(const fs::path& program) {
    std::string path = core::to_utf8(program.string());
    path = core::replace_all(std::move(path), "&", "&amp;");
    path = core::replace_all(std::move(path), "<", "&lt;");
    path = core::replace_all(std::move(path), ">", "&gt;");
    return fmt::format(R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
    <key>Label</key>
    <string>{}</string>
    <key>ProgramArguments</key>
    <array>
        <string>{}</string>
    </array>
    <key>RunAtLoad</key>
    <true/>
</dict>
</plist>
)",
                       kLabel, path);
}

fs::path launch_agent_file(const fs::path& home) {
    return home / "Library/LaunchAgents" / fmt::format("{}.plist", kLabel);
}

fs::path autostart_file(const fs::path& home, const core::Environment& environment) {
    fs::path folder = environment.get("XDG_CONFIG_HOME").value_or("");
    if (!folder.is_absolute()) folder = home / ".config";
    return folder / "autostart" / fmt::format("{}.desktop", kLabel);
}

// The path is quoted twice: first as a word of the command line, then as a value of the file.
std::string autostart_command(const fs::path& program) {
    std::string quoted;
    for (const char c : program.string()) {
        if (std::string_view("\"`$\\").find(c) != std::string_view::npos) quoted += '\\';
        quoted += c;
        if (c == '%') quoted += c;
    }
    quoted = core::replace_all(std::move(quoted), "\\", "\\\\");
    quoted = core::replace_all(std::move(quoted), "\n", "\\n");
    return fmt::format("\nExec=\"{}\"\n", quoted);
}

core::Result<void> write_file(const fs::path& file, std::string_view text) {
    if (auto made = core::make_directories(file.parent_path()); !made) return made;
    return core::replace_file(file, text);
}

core::Result<void> remove_file(const fs::path& file) {
    std::error_code error;
    fs::remove(file, error);
    if (error)
        return core::wrap(fmt::format("无法删除 {}", file.string()),
                          core::system_error(error.value()));
    return {};
}

core::Result<Finished> launchctl(std::vector<std::string> arguments,
                                 const core::Environment& environment) {
    auto finished =
        run_hidden({"launchctl", std::move(arguments), environment}, std::chrono::seconds(10));
    if (!finished)
        return core::Error{fmt::format("无法执行 launchctl: {}", finished.error().message)};
    return finished;
}

}  // namespace

core::Result<void> set_autostart(bool enabled, const fs::path& program, const fs::path& home,
                                 const core::Environment& environment) {
    if (home.empty()) return core::Error{"无法定位用户目录"};
    return (host_system() == "macOS" ? set_launch_agent : set_autostart_entry)(enabled, program,
                                                                               home, environment);
}

core::Result<void> correct_autostart(const fs::path& program, const fs::path& home,
                                     const core::Environment& environment) {
    const bool is_mac = host_system() == "macOS";
    const fs::path file = is_mac ? launch_agent_file(home) : autostart_file(home, environment);
    const auto before = core::read_file(file);
    if (!before) return {};
    std::string text = *before;
    if (is_mac) {
        text = launch_agent(program);
    } else if (const auto at = text.find("\nExec="); at != std::string::npos) {
        // Other lines may come from the user, who can switch the entry off in his desktop.
        text.replace(at, text.find('\n', at + 1) + 1 - at, autostart_command(program));
    }
    return text == *before ? core::Result<void>() : core::replace_file(file, text);
}

core::Result<void> set_launch_agent(bool enabled, const fs::path& program, const fs::path& home,
                                    const core::Environment& environment) {
    const fs::path file = launch_agent_file(home);
    const std::string domain = fmt::format("gui/{}", ::getuid());
    if (enabled)
        if (auto written = write_file(file, launch_agent(program)); !written) return written;
    // This fails when no agent was loaded before, which is no problem.
    (void)launchctl({"bootout", fmt::format("{}/{}", domain, kLabel)}, environment);
    if (!enabled) return remove_file(file);
    const auto loaded = launchctl({"bootstrap", domain, file}, environment);
    if (!loaded) return loaded.error();
    if (loaded->succeeded()) return {};
    const std::string reason = core::to_utf8(loaded->error_output);
    return core::Error{fmt::format("launchctl bootstrap 失败: {}", core::trim(reason))};
}

core::Result<void> set_autostart_entry(bool enabled, const fs::path& program, const fs::path& home,
                                       const core::Environment& environment) {
    const fs::path file = autostart_file(home, environment);
    if (!enabled) return remove_file(file);
    return write_file(file,
                      "[Desktop Entry]\nType=Application\nName=RAVO" + autostart_command(program));
}

}  // namespace ravo::platform
