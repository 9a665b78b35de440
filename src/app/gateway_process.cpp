#include "app/gateway_process.hpp"

#include <unistd.h>

#include <charconv>
#include <optional>

#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/processes.hpp"
#include "platform/spawn.hpp"
#include "settings/paths.hpp"

namespace ravo::app {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kDesktopName = "ravo";
constexpr std::string_view kCliName = "ravo-cli";

fs::path pid_file(const fs::path& config_dir) {
    return config_dir / "gateway.pid";
}

// Returns nothing when there is no file, or when its content can't be a process id.
std::optional<std::uint32_t> read_pid(const fs::path& config_dir) {
    const auto content = core::read_file(pid_file(config_dir));
    if (!content) return std::nullopt;
    std::string_view digits = core::trim(*content);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::uint32_t pid = 0;
    const auto end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, pid);
    if (error != std::errc() || stop != end || pid == 0 || pid > INT32_MAX) return std::nullopt;
    return pid;
}

bool is_gateway(std::uint32_t pid, const fs::path& config_dir) {
    const auto command = platform::command_line(pid);
    if (command.size() < 2 || command[1] != "serve") return false;
    const fs::path name = fs::path(command.front()).filename();
    const auto own = locate_cli_exe();  // the program may have been renamed
    if (name != kCliName && !(own && name == own->filename())) return false;

    const core::Environment environment = platform::environment_of(pid);
    const auto paths =
        settings::resolve_paths(environment, settings::UserFolders::find(environment));
    std::error_code error;
    return paths &&
           fs::equivalent(platform::directory_of(pid) / paths->config_dir, config_dir, error);
}

}  // namespace

core::Result<fs::path> locate_cli_exe() {
    const auto running = platform::running_program();
    return running ? locate_cli_exe(*running) : running;
}

core::Result<fs::path> locate_cli_exe(const fs::path& running) {
    if (running.filename() != kDesktopName) return running;
    fs::path beside = running.parent_path() / kCliName;
    std::error_code error;
    if (!fs::exists(beside, error)) return core::Error{"未找到 ravo-cli（应与主程序同目录）"};
    return beside;
}

core::Result<void> spawn_detached(const fs::path& config_dir, core::Environment environment,
                                  const core::Result<fs::path>& cli_exe) {
    // Without the lock, two callers at the same moment would start two gateways.
    const auto lock = core::FileLock::acquire(config_dir / "gateway.lock");
    if (!lock) return lock.error();
    if (is_pid_file_alive(config_dir)) return {};
    if (!cli_exe) return cli_exe.error();
    environment.set("RAVO_CONFIG_DIR", fs::absolute(config_dir));
    const auto pid = platform::start_detached({*cli_exe, {"serve"}, std::move(environment)});
    if (!pid) return core::wrap("后台启动 ravo-cli serve 失败", pid.error());
    return core::replace_file(pid_file(config_dir), std::to_string(*pid));
}

bool is_pid_file_alive(const fs::path& config_dir) {
    const auto pid = read_pid(config_dir);
    if (!pid) return false;
    if (is_gateway(*pid, config_dir)) return true;
    std::error_code ignored;
    fs::remove(pid_file(config_dir), ignored);
    return false;
}

void stop_detached(const fs::path& config_dir) {
    for (const auto pid : platform::other_processes())
        if (is_gateway(pid, config_dir)) platform::end_pid(pid);
    std::error_code ignored;
    fs::remove(pid_file(config_dir), ignored);
}

void leave_pid_file(const fs::path& config_dir) {
    std::error_code ignored;
    if (read_pid(config_dir) == static_cast<std::uint32_t>(::getpid()))
        fs::remove(pid_file(config_dir), ignored);
}

}  // namespace ravo::app
